// The form for a custom base URL: a relay, a company gateway or a local server.
import { Input } from '@kivostrell/ui';
import { isComposing } from '@kivostrell/ui/input-method';
import { useRef, useState } from 'react';
import {
  handleBaseUrlChange,
  handleCustomModelChange,
  handleProtocolOverride,
  normalizeCustomBaseUrl,
  runFetchCustomModels,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { useT } from '../../store/translate.ts';
import { ConnectionProtocolPill } from './ConnectionProtocolPill.tsx';
import { Field } from './Field.tsx';
import { KeyField, LocalKeyHint } from './KeyField.tsx';
import { ModelSelect } from './ModelSelect.tsx';
import { ProtocolChips } from './ProtocolChips.tsx';
import { RefreshModelsButton } from './RefreshModelsButton.tsx';

export function ConnectionForm({ onModelTyped }: { onModelTyped(isTyped: boolean): void }) {
  const address = useSetupForm((form) => form.customBaseUrl);
  return (
    <>
      <AddressField />
      <KeyField>
        <LocalKeyHint address={address} />
      </KeyField>
      <ModelField onModelTyped={onModelTyped} />
    </>
  );
}

function AddressField() {
  const t = useT();
  const address = useSetupForm((form) => form.customBaseUrl);
  const correction = useSetupForm((form) => form.urlCorrection);
  const isEdited = useRef(false);
  const check = () => {
    if (isEdited.current) void normalizeCustomBaseUrl();
    isEdited.current = false;
  };
  return (
    <Field label={t('setup.baseUrl')}>
      {(id) => (
        <>
          <Input
            id={id}
            type="url"
            value={address}
            placeholder="https://api.example.com/v1"
            autoComplete="off"
            spellCheck={false}
            onChange={(event) => {
              isEdited.current = true;
              handleBaseUrlChange(event.target.value);
            }}
            onBlur={check}
            onKeyDown={(event) => {
              const isEnter = event.key === 'Enter' && !isComposing(event.nativeEvent);
              if (!isEnter || !isEdited.current) return;
              event.preventDefault();
              check();
            }}
            className="font-mono"
          />
          <span role="status" className="text-xs wrap-anywhere text-muted empty:hidden">
            {correction && t('setup.addressCorrected', { address: correction.original })}
          </span>
        </>
      )}
    </Field>
  );
}

function ModelField({ onModelTyped }: { onModelTyped(isTyped: boolean): void }) {
  const t = useT();
  const model = useSetupForm((form) => form.customModel);
  const isFetching = useSetupForm((form) => form.customFetchingModels);
  const hasNoList = useSetupForm((form) => form.hasNoModelList);
  const { modelChoices } = useSetupView();
  const [isTyping, setTyping] = useState(false);
  const handleTyping = (isTyped: boolean) => {
    setTyping(isTyped);
    onModelTyped(isTyped);
  };
  const beside = (
    <>
      <RefreshModelsButton
        title={t('setup.refreshModels')}
        loading={isFetching}
        onClick={runFetchCustomModels}
      />
      <span role="status" className="text-xs text-muted">
        {isFetching && t('setup.fetchingModels')}
        {hasNoList && t('setup.noModelList')}
      </span>
    </>
  );
  // The list may arrive while the user types a name, which must not be lost.
  if (modelChoices.length > 0 && !isTyping) {
    return (
      <Field label={t('setup.model')} beside={beside}>
        <ModelSelect value={model} choices={modelChoices} onChange={handleCustomModelChange} />
      </Field>
    );
  }
  return (
    <Field label={t('setup.model')} beside={beside}>
      {(id) => <TypedModel id={id} model={model} choices={modelChoices} onTyped={handleTyping} />}
    </Field>
  );
}

/** Changing the model sends probe requests, so the text is committed only on blur or Enter. */
function TypedModel(props: {
  id: string;
  model: string;
  choices: readonly string[];
  onTyped(isTyped: boolean): void;
}) {
  const { id, model, choices, onTyped } = props;
  const t = useT();
  const [draft, setDraft] = useState<string>();
  const confirm = (typed = draft) => {
    if (typed !== undefined && typed.trim() !== model) handleCustomModelChange(typed);
    setDraft(undefined);
    onTyped(false);
  };
  return (
    <Input
      id={id}
      value={draft ?? model}
      placeholder={t('setup.modelPlaceholder')}
      autoComplete="off"
      spellCheck={false}
      onChange={(event) => {
        setDraft(event.target.value);
        onTyped(event.target.value.trim() !== '');
      }}
      onBlur={() => confirm()}
      onKeyDown={(event) => {
        const isEnter = event.key === 'Enter' && !isComposing(event.nativeEvent);
        if (isEnter) confirm(draft && (findOnlyMatch(draft, choices) ?? draft));
      }}
    />
  );
}

/** Enter takes it, as it does in the list of models. */
function findOnlyMatch(typed: string, choices: readonly string[]): string | undefined {
  const query = typed.trim().toLowerCase();
  const matching = choices.filter((choice) => choice.toLowerCase().includes(query));
  return query && matching.length === 1 ? matching[0] : undefined;
}

/** Stands below the button that saves, which would otherwise move away as the protocols appear. */
export function ConnectionProtocols() {
  const t = useT();
  const address = useSetupForm((form) => form.customBaseUrl);
  const probe = useSetupForm((form) => form.probe);
  const { done, total } = useSetupForm((form) => form.probeProgress);
  const view = useSetupView();
  if (!URL.canParse(address.trim())) return null;
  return (
    <div className="flex flex-col gap-2">
      {view.showsProtocolPicker && (
        <ConnectionProtocolPill
          probe={probe}
          catalogEndpoints={view.catalogEndpoints}
          onChange={handleProtocolOverride}
        />
      )}
      <span role="status" className="text-xs text-muted tabular-nums empty:hidden">
        {view.isProbing && `${t('setup.probeProgress')}${total > 0 ? ` (${done}/${total})` : ''}`}
      </span>
      <ProtocolChips />
      {view.showsNoProtocolWarning && (
        <p role="alert" className="text-xs text-danger-text">
          {t('setup.noUsableProtocol')}
        </p>
      )}
    </div>
  );
}
