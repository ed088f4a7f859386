// The side panel in which the user talks to an app's own agent.
import { Button, Spinner } from '@kivostrell/ui';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { ensureEngine } from '../../model-config/engine-start.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { AppAgentWebSurface } from './AppAgentWebSurface.tsx';
import { AppSkillCard } from './AppSkillCard.tsx';
import { getAppAgentRuntime } from './app-agent-runtime.ts';
import type { OpenExchange } from './exchanges.ts';

interface AppAgentPanelProps {
  app: KivoAppEntry;
  /** A collapsed panel stays mounted, so that it keeps its draft. */
  isCollapsed: boolean;
  /** The user has just opened it. */
  takesFocus: boolean;
  onCollapse(): void;
}

export function AppAgentPanel({ app, isCollapsed, takesFocus, onCollapse }: AppAgentPanelProps) {
  const t = useT();
  const appId = appIdOf(app);
  const name = useUIStore((state) => appNameOf(app, state.locale));
  const open = useStore(getAppAgentRuntime(appId).state, (state) => state.open);
  return (
    <aside
      hidden={isCollapsed}
      aria-label={t('appAgent.title', { name })}
      data-a2a-app-agent-panel=""
      data-app-id={appId}
      className="flex w-90 max-w-1/2 shrink-0 flex-col border-l border-line bg-panel"
    >
      <AppAgentWebSurface app={app} appName={name} takesFocus={takesFocus} onClose={onCollapse} />
      <ModelNotice />
      {open.length > 0 && (
        <ul aria-label={t('appAgent.tasks')} className="flex flex-col gap-1.5 px-3.5 pb-2.5">
          {open.slice(0, 4).map((exchange) => (
            <ExchangeCard key={exchange.envelope.id} {...exchange} />
          ))}
        </ul>
      )}
      <AppSkillCard manifest={app.package.manifest} appName={name} />
    </aside>
  );
}

/** Also keeps the engine on the chosen model, which the page in the frame cannot do. */
function ModelNotice() {
  const t = useT();
  const configVersion = useKivoAgentBridge((state) => state._configVersion);
  // A new model has to wait for the end of the chat's run.
  const isChatRunning = useKivoAgentBridge((state) => state.sending);
  const hasNoModel = useKivoAgentBridge(
    ({ engineUiState }) => engineUiState === 'no-config' || engineUiState === 'no-apikey',
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: their changes are the trigger
  useEffect(() => void ensureEngine(), [configVersion, isChatRunning]);
  if (!hasNoModel) return null;
  return (
    <p className="flex items-center justify-between gap-2 px-3.5 pb-2.5 text-[13px] text-muted">
      {t('appAgent.noModel')}
      <Button size="sm" onClick={() => useUIStore.getState().openKivoAgentSettings()}>
        {t('appAgent.connectModel')}
      </Button>
    </p>
  );
}

function ExchangeCard({ envelope, direction, progress }: OpenExchange) {
  const t = useT();
  const heading =
    direction === 'in'
      ? t('appAgent.taskFrom', { name: envelope.from.displayName })
      : t('appAgent.sentTo', { name: envelope.to.displayName });
  return (
    <li
      data-a2a-panel-message={direction}
      className="rounded-lg border border-line bg-card px-2.5 py-1.5 text-[13px]"
    >
      <p className="flex items-center gap-1.5 text-xs text-muted">
        {progress === 'working' && <Spinner className="size-3" />}
        {heading} · {t(`appAgent.${progress}`)}
      </p>
      <p className="truncate">{envelope.text}</p>
    </li>
  );
}
