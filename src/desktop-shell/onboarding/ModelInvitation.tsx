import { useKivoAgentBridge } from '../../bridge/bridge-store.ts';
import { useT, useUIStore } from '../../store/ui/ui-store.ts';

/** For the sidebar: the way to a first model, as long as there is none. */
export function ModelInvitation() {
  const t = useT();
  // Nothing is known before the first attempt to start.
  const isMissing = useKivoAgentBridge(
    ({ configured, engineUiState }) =>
      !configured && (engineUiState === 'no-config' || engineUiState === 'no-apikey'),
  );
  const isOpen = useUIStore((state) => state.kivoAgentSettingsOpen);
  if (!isMissing || isOpen) return null;
  return (
    <section className="flex flex-col gap-2 rounded-xl border border-accent/40 bg-accent/8 p-3">
      <h2 className="font-semibold">{t.connectModel}</h2>
      <p className="text-xs text-muted">{t.connectModelText}</p>
      <button
        type="button"
        className="main-button mt-1 py-1.5!"
        onClick={() => useUIStore.getState().openKivoAgentSettings()}
      >
        {t.setUpModel}
      </button>
    </section>
  );
}
