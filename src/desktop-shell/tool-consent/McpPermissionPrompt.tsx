import { Button, trackQuestionPopup, useSeen } from '@kivostrell/ui';
import { type Ref, useRef } from 'react';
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
  const { kind, caller, op } = request;
  const callerName = useAppName(caller?.kind === 'app' ? caller.appId : '');
  const heading = {
    agent: t('toolConsent.agentWants'),
    app: t('toolConsent.appWants', { app: callerName }),
    outside: t('toolConsent.outsideWants'),
  }[caller?.kind ?? 'agent'];
  const title = (
    <span className="flex items-center gap-2">
      <Pill tone={kind === 'write' ? 'danger' : 'warn'}>{kind.toUpperCase()}</Pill> {heading}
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
      aria-label={heading}
      data-inline-confirm-host
      data-mcp-permission-inline
      className="fixed right-4 bottom-4 z-40 flex w-95 max-w-[calc(100vw-2rem)] flex-col gap-3 rounded-[10px] border border-warn bg-raised p-4 shadow-lg"
    >
      <h2 className="font-semibold wrap-anywhere">{title}</h2>
      <CallDetails request={request} />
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

function CallDetails({ request, ref }: Pick<Props, 'request'> & { ref?: Ref<HTMLDivElement> }) {
  const t = useT();
  const { appId, toolName, kind, argsSummary } = request;
  const appName = useAppName(appId);
  return (
    <div
      ref={ref}
      tabIndex={-1}
      className="flex flex-col gap-2 font-mono outline-none wrap-anywhere"
    >
      <p>
        {appName} · {toolName}
      </p>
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
