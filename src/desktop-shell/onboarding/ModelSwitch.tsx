// Above the chat's input: which model answers, and one click to another that worked before.
import { type RefObject, useId, useRef, useState } from 'react';
import { messageOf } from '../../../contracts/message-of.ts';
import { useKivoAgentBridge } from '../../bridge/bridge-store.ts';
import {
  activateSavedConfig,
  ENGINE_NOT_STARTED,
  SAVED_KEY_MISSING,
} from '../../model-config/activate-saved-config.ts';
import { readLiveRoute } from '../../model-config/route-keys.ts';
import type { SavedModelConfig } from '../../model-config/saved-configs.ts';
import { useT, useUIStore } from '../../store/ui/ui-store.ts';
import type { Translations } from '../../texts/translations.ts';
import { focusComposer } from '../chat/composer/focus.ts';
import { Icon } from '../Icon.tsx';
import { SavedConfigList } from './SavedConfigList.tsx';

export function ModelSwitch() {
  const t = useT();
  const isConfigured = useKivoAgentBridge((state) => state.configured);
  const isLocked = useKivoAgentBridge((state) => state.sending);
  // The route itself lies in local storage; this tells that it has changed.
  useKivoAgentBridge((state) => state._configVersion);
  const id = useId();
  const popover = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const { busyId, error, activate, forgetError } = useActivation(popover);
  // The environment's route is stored nowhere.
  const environmentModel = useKivoAgentBridge((state) => state.contextMeta?.model);
  const model = readLiveRoute()?.model ?? environmentModel;
  // A switch that fails may leave no model for a moment; its reason must still be read.
  if ((!isConfigured && !busyId) || !model) return null;

  const title = isLocked ? t.switchLocked : t.switchModel;
  return (
    <div className="mx-auto flex w-full max-w-3xl px-6 pb-1.5">
      <button
        type="button"
        disabled={isLocked}
        title={title}
        aria-label={`${title}: ${model}`}
        popoverTarget={id}
        className="flex min-w-0 cursor-pointer items-center gap-1.5 rounded-lg px-2 py-1 text-xs text-muted hover:enabled:bg-(--kivo-interactive-hover) hover:enabled:text-primary disabled:cursor-not-allowed disabled:opacity-60"
      >
        <span className="truncate">{model}</span>
        <Icon name="chevron" className="size-3 -rotate-90" />
      </button>
      <div
        ref={popover}
        id={id}
        popover="auto"
        tabIndex={-1}
        className="outline-none anchored-popover w-80 [position-area:block-start_span-inline-end]"
        onToggle={({ newState }) => {
          setOpen(newState === 'open');
          if (newState === 'closed') forgetError();
        }}
      >
        {isOpen && <SavedConfigList compact busyId={busyId} onSelectConfig={activate} />}
        {error && (
          <p role="alert" className="px-2.5 py-1.5 text-xs wrap-anywhere text-danger-text">
            {t.switchFailed.replace('%s', () => reasonOf(error, t))}
          </p>
        )}
        <button
          type="button"
          className="mt-1 w-full cursor-pointer rounded-lg border-t border-line px-2.5 py-2 text-left hover:bg-(--kivo-interactive-hover)"
          onClick={() => useUIStore.getState().openKivoAgentSettings()}
        >
          {t.modelSettings}
        </button>
      </div>
    </div>
  );
}

function reasonOf(error: string, t: Translations): string {
  if (error === SAVED_KEY_MISSING) return t.savedKeyMissing;
  return error === ENGINE_NOT_STARTED ? t.engineNotStarted : error;
}

/** One switch at a time; after a failed one the old route is live again. */
function useActivation(popover: RefObject<HTMLElement | null>) {
  const [busyId, setBusyId] = useState<string | null>(null);
  const [error, setError] = useState('');
  const activate = async (entry: SavedModelConfig) => {
    setBusyId(entry.id);
    setError('');
    // No entry can hold the focus while one is applied.
    popover.current?.focus();
    try {
      await activateSavedConfig(entry);
      popover.current?.hidePopover();
      focusComposer();
    } catch (failure) {
      setError(messageOf(failure));
    } finally {
      setBusyId(null);
    }
  };
  return { busyId, error, activate, forgetError: () => setError('') };
}
