import { Button, trackQuestionPopup, useSeen } from '@kivostrell/ui';
import { useId, useRef } from 'react';
import type { InlineConfirmRequestEnvelope } from '../../../contracts/ipc/app-tools.ts';
import { appIdOf, appNameOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { Pill } from '../install/Pill.tsx';
import { UnaskedDialog } from '../UnaskedDialog.tsx';
import { decide } from './consent-queue.ts';

interface Props {
  request: InlineConfirmRequestEnvelope;
  morePending: number;
}

/** A dialog for the main chat's calls, and a banner for all others. */
export default function McpPermissionPrompt({ request, morePending }: Props) {
  const t = useT();
  const titleId = useId();
  const { appId, toolName, kind, caller, op } = request;
  const appName = useAppName(appId);
  const callerName = useAppName(caller?.kind === 'app' ? caller.appId : '');
  const heading = {
    agent: t('toolConsent.agentWants'),
    app: t('toolConsent.appWants', { app: callerName }),
    outside: t('toolConsent.outsideWants'),
  }[caller?.kind ?? 'agent'];
  // A screen reader reads the title first when the question opens.
  const title = (
    <span className="flex flex-wrap items-center gap-x-2 gap-y-3">
      <Pill tone={kind === 'write' ? 'danger' : 'warn'}>{kind.toUpperCase()}</Pill> {heading}{' '}
      <span className="basis-full font-mono text-sm font-normal wrap-anywhere">
        {appName} · {toolName}
      </span>
    </span>
  );

  if (op === 'chat') {
    return (
      <UnaskedDialog open title={title} className="w-105" onClose={() => decide(request, 'deny')}>
        <div className="flex flex-col gap-3">
          <CallDetails request={request} />
          <Choices request={request} />
        </div>
      </UnaskedDialog>
    );
  }
  return (
    <section
      ref={trackQuestionPopup}
      role="alertdialog"
      aria-labelledby={titleId}
      aria-describedby={`${titleId}details`}
      data-inline-confirm-host
      data-mcp-permission-inline
      // Above the message fields, also that of an app's agent with a task below it.
      className="fixed right-4 bottom-52 z-40 flex max-h-[calc(100vh-14rem)] w-95 max-w-[calc(100vw-2rem)] flex-col gap-3 overflow-y-auto rounded-[10px] border border-warn bg-raised p-4 shadow-lg"
    >
      <h2 id={titleId} className="font-semibold wrap-anywhere">
        {title}
      </h2>
      <CallDetails id={`${titleId}details`} request={request} />
      {!caller && <p className="text-xs text-muted italic">{t('toolConsent.agentWaits')}</p>}
      <Choices request={request} />
      <p data-question-hint className="text-right text-xs text-muted">
        {t('shell.enterQuestion')}
      </p>
      {morePending > 0 && (
        <p className="text-right text-xs text-muted">
          {t('toolConsent.morePending', { count: morePending })}
        </p>
      )}
    </section>
  );
}

function CallDetails({ request, id }: Pick<Props, 'request'> & { id?: string }) {
  const t = useT();
  const { appId, kind, argsSummary } = request;
  const appName = useAppName(appId);
  return (
    <div
      id={id}
      tabIndex={-1}
      className="flex flex-col gap-2 font-mono has-[pre]:min-h-8 outline-none wrap-anywhere empty:hidden"
    >
      {argsSummary && (
        <pre
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard
          tabIndex={0}
          className="max-h-20 overflow-y-auto rounded bg-hover p-2 text-xs whitespace-pre-wrap"
        >
          {argsSummary}
        </pre>
      )}
      {kind === 'read' && (
        <p className="font-sans text-xs text-muted">
          {t('toolConsent.readsAll', { app: appName })}
        </p>
      )}
    </div>
  );
}

function Choices({ request }: Pick<Props, 'request'>) {
  const t = useT();
  const choices = useRef<HTMLDivElement>(null);
  const isSeen = useSeen(choices);
  return (
    <div ref={choices} className="grid grid-cols-2 gap-2">
      {(['once', 'session', 'always'] as const).map((decision) => (
        <Button
          key={decision}
          tone={decision === 'always' ? 'primary' : 'secondary'}
          disabled={!isSeen}
          onClick={() => decide(request, decision)}
        >
          {t(`toolConsent.${decision}`)}
        </Button>
      ))}
      <Button className="border-danger text-danger-text" onClick={() => decide(request, 'deny')}>
        {t('toolConsent.deny')}
      </Button>
    </div>
  );
}

function useAppName(appId: string): string {
  const locale = useUIStore((state) => state.locale);
  const app = useAppStore((state) => state.apps.find((one) => appIdOf(one) === appId));
  return app ? appNameOf(app, locale) : appId;
}
