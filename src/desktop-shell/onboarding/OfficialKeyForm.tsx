// A provider's own endpoint: choose the provider, paste its key.
import {
  handleModelChange,
  handleProtocolChange,
  handleProviderChange,
  handleRefreshProviders,
  useSetupForm,
  useSetupView,
} from '../../model-config/setup/index.ts';
import { OFFICIAL_PROVIDER_ID } from '../../official-channel/official-route.ts';
import { useT } from '../../store/translate.ts';
import { OfficialLoginField } from '../official-account/OfficialLoginField.tsx';
import { Field } from './Field.tsx';
import { KeyField } from './KeyField.tsx';
import { ModelSelect } from './ModelSelect.tsx';
import { ProtocolPill } from './ProtocolPill.tsx';
import { ProviderDropdown } from './ProviderDropdown.tsx';
import { ProviderRefreshToastPill } from './ProviderRefreshToastPill.tsx';
import { QuickKeyLink } from './QuickKeyLink.tsx';
import { RefreshModelsButton } from './RefreshModelsButton.tsx';

export function OfficialKeyForm() {
  const t = useT();
  const form = useSetupForm();
  const { providers, selectedProvider, officialEndpoint, modelChoices } = useSetupView();
  const endpoints = selectedProvider?.protocols ?? [];
  const endpoint =
    endpoints.find(({ protocol }) => protocol === officialEndpoint?.protocol) ?? endpoints[0];
  return (
    <>
      <Field
        label={t('setup.provider')}
        beside={
          <>
            <RefreshModelsButton
              title={t('setup.refreshProviders')}
              loading={form.refreshingProviders}
              onClick={handleRefreshProviders}
            />
            <ProviderRefreshToastPill toast={form.providerRefreshToast} />
            <QuickKeyLink provider={selectedProvider} active={form.providerConfirmed} />
          </>
        }
      >
        <ProviderDropdown
          value={form.selectedLabel}
          options={providers}
          onChange={handleProviderChange}
        />
        {endpoint && (
          <ProtocolPill
            endpoints={endpoints}
            selected={endpoint}
            onChange={({ protocol }) => handleProtocolChange(protocol)}
          />
        )}
      </Field>
      {selectedProvider?.id === OFFICIAL_PROVIDER_ID ? (
        <OfficialLoginField />
      ) : (
        <KeyField>
          {form.autoDetected && (
            <p role="status" className="text-xs text-done-text">
              {t('setup.detectedProvider', { provider: form.selectedLabel })}
            </p>
          )}
        </KeyField>
      )}
      <Field
        label={t('setup.model')}
        beside={
          <span role="status" className="text-xs text-muted">
            {form.fetchingModels && t('setup.fetchingModels')}
          </span>
        }
      >
        <ModelSelect value={form.model} choices={modelChoices} onChange={handleModelChange} />
      </Field>
    </>
  );
}
