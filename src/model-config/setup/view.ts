// Values derived from the setup form, for rendering.
import type { Endpoint, ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { useMemo } from 'react';
import { useT } from '../../store/translate.ts';
import type { Translate } from '../../texts/catalog.ts';
import { modelIds } from '../catalog-migration.ts';
import { useOnboardingProviders } from '../catalog-store.ts';
import {
  SETUP_CONCRETE_PROTOCOLS,
  shouldShowConnectionProtocolPicker,
  shouldShowNoUsableProtocolWarning,
} from '../probe-decisions.ts';
import { isWebAddress } from '../route-helpers.ts';
import { targetHostOf } from './change.ts';
import { type SetupForm, useSetupForm } from './form.ts';
import { defaultEndpointFor, officialEndpointOf, selectedProviderOf } from './targets.ts';

export interface SetupView {
  /** For the provider dropdown. */
  providers: readonly ProviderEntry[];
  selectedProvider: ProviderEntry | undefined;
  /** The endpoint used for the selected provider. */
  officialEndpoint: Endpoint | undefined;
  /** Model ids to offer in the current mode. */
  modelChoices: readonly string[];
  /** A key is stored for the selected host: an empty key field shows "••••••••". */
  hasExistingKey: boolean;
  /** All required fields are filled in. */
  canSave: boolean;
  /** The error box's text; undefined hides the box. */
  errorText: string | undefined;

  /** The known provider's endpoints, for the protocol summary. */
  catalogEndpoints: readonly Endpoint[];
  showsProtocolPicker: boolean;
  showsNoProtocolWarning: boolean;
  /** The user may probe a custom path under a chip. */
  allowsCustomPath: boolean;
  isProbing: boolean;
  /** The placeholder for a chip's custom path. */
  defaultPathFor(protocol: ProtocolKind): string;
}

/** Returns the same object until the form, the providers or the locale change. */
export function useSetupView(): SetupView {
  const form = useSetupForm();
  const providers = useOnboardingProviders();
  const t = useT();
  return useMemo(() => describeSetup(form, providers, t), [form, providers, t]);
}

function describeSetup(
  form: SetupForm,
  providers: readonly ProviderEntry[],
  t: Translate,
): SetupView {
  const isConnection = form.configMode === 'connection';
  const selectedProvider = selectedProviderOf(form, providers);
  const host = targetHostOf(form, providers);
  const hasAddress = host !== '' || (isConnection && isWebAddress(form.customBaseUrl));
  const hasExistingKey = host !== '' && host === form.storedKeyHost;
  const hasKey = form.apiKey.trim() !== '' || hasExistingKey;
  const model = isConnection ? form.customModel : form.model;
  const { knownProvider, probe, probeProgress, probeAttempted, authFailed } = form;
  const isProbing =
    probeProgress.done < probeProgress.total ||
    SETUP_CONCRETE_PROTOCOLS.some((protocol) => probe[protocol].status === 'probing');
  const shown = { showProbe: isConnection && host !== '', isProbing };
  const catalogEndpoints = knownProvider?.protocols ?? noEndpoints;
  return {
    providers,
    selectedProvider,
    officialEndpoint: officialEndpointOf(form, providers),
    modelChoices: modelChoicesOf(form, selectedProvider),
    hasExistingKey,
    canSave: hasAddress && hasKey && model !== '',
    errorText: errorTextOf(form, t),
    catalogEndpoints,
    showsProtocolPicker: shouldShowConnectionProtocolPicker(probe, {
      ...shown,
      catalogProtocolCount: catalogEndpoints.length,
    }),
    showsNoProtocolWarning: shouldShowNoUsableProtocolWarning(probe, {
      ...shown,
      probeAttempted,
      hasProviderMatch: knownProvider !== null,
      authFailed,
    }),
    allowsCustomPath: isConnection && !knownProvider,
    isProbing,
    defaultPathFor: (protocol) => defaultEndpointFor(protocol, form.customBaseUrl),
  };
}

const noEndpoints: readonly Endpoint[] = [];
const noModels: readonly string[] = [];

function modelChoicesOf(form: SetupForm, provider: ProviderEntry | undefined): readonly string[] {
  const { configMode, customFetchedModels, fetchedModels, knownProvider } = form;
  const source = configMode === 'connection' ? knownProvider : provider;
  const live = configMode === 'connection' ? customFetchedModels : fetchedModels;
  return live ?? (source ? modelIds(source) : noModels);
}

function errorTextOf(form: SetupForm, t: Translate): string | undefined {
  const { saveStatus, saveError, testStatus } = form;
  if (saveStatus !== 'error') return undefined;
  if (saveError) return saveError;
  const hasReason = testStatus.kind === 'fail' && testStatus.message !== '';
  return hasReason
    ? t('modelConfig.testFailed', { reason: testStatus.message })
    : t('modelConfig.saveFailed');
}
