// Announces a created or updated app, and offers one-click reports of what is wrong with it.
import { Button } from '@kivostrell/ui';
import { CircleCheck, Sparkles } from 'lucide-react';
import { appIdOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import type { ReportedIssue } from '../../../store/chat/composer-slice.ts';
import type { UpdateDiffData } from '../../../store/chat/message.ts';
import { useT } from '../../../store/translate.ts';
import { MergeWaitingChange } from '../../branch/MergeWaitingChange.tsx';
import { useWaitingChange } from '../../branch/use-waiting-change.ts';
import { openClickedApp } from '../../sidebar/app-actions.ts';
import { type CardProps, parsePayload } from '../cards.ts';
import { focusComposer } from '../composer/focus.ts';

const ISSUE_TAGS: [ReportedIssue, color: string][] = [
  ['page_frozen', '#EF4444'],
  ['button_dead', '#F97316'],
  ['data_not_saving', '#EAB308'],
  ['content_stale', '#3B82F6'],
  ['layout_broken', '#A855F7'],
];

export default function UpdateDiffCard({ data }: CardProps) {
  const t = useT();
  const {
    appId = '',
    appName = appId,
    version,
    op,
    isImport,
    isWaiting,
    tested,
    changedJourneys,
  } = parsePayload<UpdateDiffData>(data) ?? {};
  const isInstalled = useAppStore(({ apps }) => apps.some((app) => appIdOf(app) === appId));
  const pendingIssue = useChatStore(({ pendingUserReport: report }) =>
    report?.appId === appId ? report.issueType : undefined,
  );
  const isNew = op === 'create';
  const report = (issueType: ReportedIssue) => {
    useChatStore.getState().setPendingFeedback({ appId, issueType });
    focusComposer();
  };
  return (
    <div className="notice-card w-95 max-w-full items-stretch" data-tone="neutral">
      <div className="notice-title">
        {isNew ? (
          <Sparkles className="text-done-text" />
        ) : (
          <CircleCheck className="text-key-text" />
        )}
        <span className="truncate">{appName}</span>
        <span
          className={`notice-category bg-current/10 ${isNew ? 'text-done-text' : 'text-key-text'}`}
        >
          {t(`cards.${isImport ? 'import' : isWaiting ? 'waits' : isNew ? 'create' : 'update'}`)}
        </span>
        {version && <span className="text-xs font-normal text-muted">v{version}</span>}
        {isInstalled && (
          <Button
            size="sm"
            aria-label={t('cards.openApp', { name: appName })}
            className="ml-auto"
            onClick={(event) => openClickedApp(appId, event)}
          >
            {t('cards.open')}
          </Button>
        )}
      </div>
      {isWaiting && isInstalled && !isImport && <MergeWaitingChange appId={appId} />}
      {isWaiting && isInstalled && isImport && <DeclinedVersion appId={appId} />}
      {tested && (
        <p className="text-xs text-muted">
          {tested.length > 0
            ? t('cards.tested', { goals: tested.join('; ') })
            : t('cards.untested')}
        </p>
      )}
      {changedJourneys && (
        <p className="text-xs text-muted">
          {t('cards.journeysChanged', { goals: changedJourneys.join('; ') })}
        </p>
      )}
      {isInstalled && !isImport && (
        <div className="flex flex-wrap items-center gap-1.5 border-t border-line pt-2.5 text-xs">
          <span className="text-muted">{t('cards.issues')}</span>
          {ISSUE_TAGS.map(([issue, color]) => (
            <Button
              key={issue}
              tone="plain"
              aria-pressed={issue === pendingIssue}
              className="inline-flex items-center gap-1.5 rounded-full border border-line px-2 py-0.5 hover:bg-hover aria-pressed:border-line-strong aria-pressed:bg-pressed"
              onClick={() => report(issue)}
            >
              <span className="size-1.5 rounded-full" style={{ background: color }} />
              {t(`cards.${issue}`)}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}

/** The user was asked, and kept their own version. */
function DeclinedVersion({ appId }: { appId: string }) {
  const t = useT();
  return useWaitingChange(appId) && <p className="text-xs">{t('branch.importIsApart')}</p>;
}
