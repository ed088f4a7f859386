// Switches to another model of the live route, or to another saved route.
import { Button, Spinner } from '@kivostrell/ui';
import { Check } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { create } from 'zustand';
import { messageOf } from '../../../../contracts/message-of.ts';
import {
  activateSavedConfig,
  ENGINE_NOT_STARTED,
  SAVED_KEY_MISSING,
} from '../../../model-config/activate-saved-config.ts';
import {
  fetchRouteModels,
  hotSwapKivoAgentModel,
  readCachedModels,
} from '../../../model-config/route-models.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import type { Translate } from '../../../texts/catalog.ts';
import { SavedConfigList } from '../../onboarding/SavedConfigList.tsx';
import { focusComposer } from '../composer/focus.ts';

interface ModelDropdownProps {
  model: string | undefined;
  providerLabel: string;
  onConnect(): void;
  onClose(): void;
}

/** Outlives the dropdown, which can be closed and opened again during a switch. */
const useSwitch = create<{ busyId: string | null; error: string }>()(() => ({
  busyId: null,
  error: '',
}));

export default function ModelDropdown(props: ModelDropdownProps) {
  const { model, providerLabel, onConnect, onClose } = props;
  const t = useT();
  const content = useRef<HTMLDivElement>(null);
  const models = useRouteModels();
  const { busyId, error } = useSwitch();
  useEffect(() => () => useSwitch.setState({ error: '' }), []);

  /** After a failed switch the old model is still live. */
  const runSwitch = async (id: string, change: () => Promise<unknown>) => {
    if (useSwitch.getState().busyId !== null) return;
    useSwitch.setState({ busyId: id, error: '' });
    // The rows are disabled during the switch, so move the focus off them.
    content.current?.focus();
    try {
      await change();
      // The user may have gone on to the dialog meanwhile, which this would close.
      if (!content.current) return;
      onClose();
      focusComposer();
    } catch (failure) {
      console.warn('[ModelDropdown] model switch failed:', failure);
      useSwitch.setState({ error: messageOf(failure) });
    } finally {
      useSwitch.setState({ busyId: null });
    }
  };
  return (
    <div ref={content} tabIndex={-1} className="outline-none">
      <SavedConfigList
        compact
        busyId={busyId}
        onSelectConfig={(entry) => runSwitch(entry.id, () => activateSavedConfig(entry))}
      />
      {models.length > 0 && (
        <fieldset disabled={busyId !== null} className="min-w-0">
          <legend className="px-2.5 py-1.5 text-xs font-semibold text-muted uppercase">
            {t('modelSelector.models')}
          </legend>
          <div className="max-h-52 overflow-y-auto">
            {models.map((id) => (
              <Button
                key={id}
                tone="row"
                aria-current={id === model}
                className="text-primary"
                onClick={() => void runSwitch(id, () => hotSwapKivoAgentModel(id))}
              >
                <span className="flex-1 truncate">
                  <span className="text-muted">{providerLabel} ·</span> {id}
                </span>
                {id === busyId ? (
                  <Spinner />
                ) : (
                  id === model && <Check className="text-accent-text" />
                )}
              </Button>
            ))}
          </div>
        </fieldset>
      )}
      {error && (
        <p role="alert" className="px-2.5 py-1.5 text-xs wrap-anywhere text-danger-text">
          {t('setup.switchFailed', { reason: reasonOf(error, t) })}
        </p>
      )}
      <hr className="m-1 border-line first:hidden" />
      <Button tone="row" className="text-primary" onClick={onConnect}>
        {t('modelSelector.connect')}…
      </Button>
      <Button
        tone="row"
        className="text-primary"
        onClick={() => {
          onClose();
          useUIStore.getState().openKivoAgentSettings();
        }}
      >
        {t('setup.modelSettings')}
      </Button>
    </div>
  );
}

/** The cached list at once, and then the provider's. */
function useRouteModels(): string[] {
  const [models, setModels] = useState(readCachedModels);
  useEffect(() => {
    fetchRouteModels().then(
      (ids) => ids.length > 0 && setModels(ids),
      (error) => console.warn('[ModelDropdown] fetch models failed:', error),
    );
  }, []);
  return models;
}

function reasonOf(error: string, t: Translate): string {
  if (error === SAVED_KEY_MISSING) return t('setup.savedKeyMissing');
  return error === ENGINE_NOT_STARTED ? t('setup.engineNotStarted') : error;
}
