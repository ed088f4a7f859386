// Shows whether `/kivoapp` is set up in the user's own AI coding tools.
import { Button, ConfirmDialog } from '@kivostrell/ui';
import { CircleCheck, CircleX, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../../store/translate.ts';
import { useExternalTools } from './use-external-tools.ts';

const TOOL_LABELS = { 'claude-code': 'Claude CLI', cursor: 'Cursor', windsurf: 'Windsurf' };
const READY_STATUSES = ['configured', 'already_configured'];
const marks = {
  ready: <CircleCheck className="text-done-text" />,
  detected: <TriangleAlert className="text-warn-text" />,
  notFound: <CircleX className="text-muted" />,
};

export function ExternalAiToolsPanel() {
  const t = useT();
  const { tools, detected, canInstall, isLoading, isRefreshing, isInstalling, ...installation } =
    useExternalTools();
  const { installLog, rescan, install } = installation;
  const [isConfirming, setConfirming] = useState(false);

  function row(id: string, label: string) {
    const isReady = tools.some(
      ({ tool, status }) => tool === id && READY_STATUSES.includes(status),
    );
    const isFound = detected.includes(id);
    const status = isReady ? 'ready' : isFound ? 'detected' : 'notFound';
    return (
      <li key={id} className="flex min-h-11 items-center gap-3 px-4 py-1.5">
        {marks[status]}
        <span className="flex-1 font-medium">{label}</span>
        <span className={`text-xs ${isReady ? 'text-done-text' : 'text-muted'}`}>
          {t(`externalTools.${status}`)}
        </span>
        {id === 'claude-code' && !isFound && canInstall && (
          <Button size="sm" isBusy={isInstalling} onClick={() => setConfirming(true)}>
            {t(isInstalling ? 'externalTools.installing' : 'externalTools.install')}
          </Button>
        )}
      </li>
    );
  }

  return (
    <section aria-label={t('externalTools.title')} className="flex flex-col gap-3">
      <div className="flex items-center justify-between">
        <h2 className="font-semibold">{t('externalTools.title')}</h2>
        <Button size="sm" tone="quiet" disabled={isLoading} isBusy={isRefreshing} onClick={rescan}>
          {t('externalTools.rescan')}
        </Button>
      </div>
      <ul className="divide-y divide-line rounded-xl border border-line bg-card">
        {isLoading ? (
          <li className="px-4 py-3 text-muted">{t('externalTools.loading')}</li>
        ) : (
          Object.entries(TOOL_LABELS).map(([id, label]) => row(id, label))
        )}
      </ul>
      {installLog && (
        <pre
          role="log"
          aria-label={t('externalTools.installLog')}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
          tabIndex={0}
          className="max-h-30 overflow-y-auto rounded-lg bg-field p-3 text-xs wrap-anywhere whitespace-pre-wrap text-muted"
        >
          {installLog}
        </pre>
      )}
      <p className="text-xs text-muted">{t('externalTools.note')}</p>
      <ConfirmDialog
        open={isConfirming}
        tone="primary"
        title={t('externalTools.confirmTitle')}
        description={t('externalTools.confirmDetail')}
        confirmLabel={t('externalTools.install')}
        cancelLabel={t('sessions.cancel')}
        onAnswer={(isConfirmed) => {
          setConfirming(false);
          if (isConfirmed) void install();
        }}
      />
    </section>
  );
}
