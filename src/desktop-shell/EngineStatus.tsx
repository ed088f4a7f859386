import { useShallow } from 'zustand/react/shallow';
import { useKivoAgentBridge } from '../bridge/bridge-store.ts';
import { useT, useUIStore } from '../store/ui/ui-store.ts';
import { statusMeta } from './engine-status.ts';

/** Whether the agent can be reached and is at work; the way to its model. */
export function EngineStatus() {
  const t = useT();
  const { dot, label, sublabel } = useKivoAgentBridge(
    useShallow((state) => statusMeta(state, state.contextMeta?.model ?? '', t)),
  );
  return (
    <button
      type="button"
      title={sublabel}
      className="nav-item flex items-center gap-2.5 text-xs"
      onClick={() => useUIStore.getState().openKivoAgentSettings()}
    >
      <span className="engine-dot" data-state={dot} />
      <span className="min-w-0 flex-1">
        <span className="flex justify-between gap-2">
          <span>{label}</span>
          <span className="text-muted">v{__APP_VERSION__}</span>
        </span>
        <span className="line-clamp-2 wrap-anywhere text-muted">{sublabel}</span>
      </span>
    </button>
  );
}
