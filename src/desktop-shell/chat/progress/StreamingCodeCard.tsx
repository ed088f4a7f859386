import { Spinner } from '@kivostrell/ui';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useT } from '../../../store/translate.ts';

const shownStatuses = new Set(['creating', 'sent', 'reviewing', 'configuring']);

/** The first app that is being generated, with its installer's latest message. */
export function StreamingCodeCard() {
  const t = useT();
  const app = useAppStore(({ pendingApps }) =>
    pendingApps.find(({ status }) => shownStatuses.has(status)),
  );
  if (!app) return null;
  const { app_name: name, color, icpPhaseMessage } = app;
  return (
    <div role="status" className="progress-card">
      <p className="flex items-center gap-2">
        <span className="text-accent" style={{ color }}>
          <Spinner />
        </span>
        <span className="truncate">
          {name ? t('build.streamingGenerating', { name }) : t('build.streamingGeneratingApp')}
        </span>
      </p>
      {icpPhaseMessage && <p className="pulsing text-xs text-muted">{icpPhaseMessage}</p>}
    </div>
  );
}
