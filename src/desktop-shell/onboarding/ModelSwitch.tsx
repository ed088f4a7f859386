// Above the composer: shows the current model and switches to another saved config.
import { Button, Popover } from '@kivostrell/ui';
import { ChevronUp } from 'lucide-react';
import { type RefObject, useRef, useState } from 'react';
import { messageOf } from '../../../contracts/message-of.ts';
import {
  activateSavedConfig,
  ENGINE_NOT_STARTED,
  SAVED_KEY_MISSING,
} from '../../model-config/activate-saved-config.ts';
import { readLiveRoute } from '../../model-config/route-keys.ts';
import type { SavedModelConfig } from '../../model-config/saved-configs.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import type { Translate } from '../../texts/catalog.ts';
import { focusComposer } from '../chat/composer/focus.ts';
import { SavedConfigList } from './SavedConfigList.tsx';

export function ModelSwitch() {
  const t = useT();
  const isConfigured = useKivoAgentBridge((state) => state.configured);
  const isLocked = useKivoAgentBridge((state) => state.sending);
  // The route is read from local storage; subscribing to its version re-renders on a change.
  useKivoAgentBridge((state) => state._configVersion);
  const content = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const { busyId, error, activate, forgetError } = useActivation(content, () => setOpen(false));
  // A route from environment variables is not in local storage.
  const environmentModel = useKivoAgentBridge((state) => state.contextMeta?.model);
  const model = readLiveRoute()?.model ?? environmentModel;
  // Stay mounted during a switch: a failed one briefly leaves no model, and its error must show.
  if ((!isConfigured && !busyId) || !model) return null;

  const title = isLocked ? t('setup.switchLocked') : t('setup.switchModel');
  return (
    <div className="mx-auto flex w-full max-w-3xl px-6 pb-1.5">
      <Popover
        label={t('setup.switchModel')}
        side="top"
        className="w-80 p-1.5"
        open={isOpen}
        onOpenChange={(open) => {
          setOpen(open);
          forgetError();
        }}
        initialFocus={content}
        trigger={
          <Button
            tone="quiet"
            size="sm"
            disabled={isLocked}
            title={title}
            aria-label={`${title}: ${model}`}
            className="min-w-0 shrink"
          >
            <span className="truncate">{model}</span>
            <ChevronUp className="size-3" />
          </Button>
        }
      >
        <div ref={content} tabIndex={-1} className="outline-none">
          <SavedConfigList compact busyId={busyId} onSelectConfig={activate} />
          {error && (
            <p role="alert" className="px-2.5 py-1.5 text-xs wrap-anywhere text-danger-text">
              {t('setup.switchFailed', { reason: reasonOf(error, t) })}
            </p>
          )}
          <hr className="m-1 border-line first:hidden" />
          <Button
            tone="row"
            className="text-primary"
            onClick={() => useUIStore.getState().openKivoAgentSettings()}
          >
            {t('setup.modelSettings')}
          </Button>
        </div>
      </Popover>
    </div>
  );
}

function reasonOf(error: string, t: Translate): string {
  if (error === SAVED_KEY_MISSING) return t('setup.savedKeyMissing');
  return error === ENGINE_NOT_STARTED ? t('setup.engineNotStarted') : error;
}

/** One switch at a time; after a failed one the old route is live again. */
function useActivation(content: RefObject<HTMLElement | null>, close: () => void) {
  const [busyId, setBusyId] = useState<string | null>(null);
  const [error, setError] = useState('');
  const activate = async (entry: SavedModelConfig) => {
    setBusyId(entry.id);
    setError('');
    // The entries are disabled during the switch, so move the focus off them.
    content.current?.focus();
    try {
      await activateSavedConfig(entry);
      close();
      focusComposer();
    } catch (failure) {
      setError(messageOf(failure));
    } finally {
      setBusyId(null);
    }
  };
  return { busyId, error, activate, forgetError: () => setError('') };
}
