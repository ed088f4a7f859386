// What a screen needs to know beyond the form's own fields.
import type { Endpoint, ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { useMemo } from 'react';
import { useT } from '../../store/ui/ui-store.ts';
import type { Translations } from '../../texts/translations.ts';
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
  /** The endpoint that the chosen provider is asked at. */
  officialEndpoint: Endpoint | undefined;
  /** Model ids to offer in the open mode. */
  modelChoices: readonly string[];
  /** A stored key serves for the chosen host: an empty key field shows "••••••••". */
  hasExistingKey: boolean;
  /** Nothing is missing. */
  canSave: boolean;
  /** Text of the error box; none hides it. */
  errorText: string | undefined;

  /** The known provider's endpoints, for the protocol summary. */
  catalogEndpoints: readonly Endpoint[];
  showsProtocolPicker: boolean;
  showsNoProtocolWarning: boolean;
  /** People may probe a path of their own under a chip. */
  takesOwnPath: boolean;
  isProbing: boolean;
  /** Placeholder of a chip's own path. */
  defaultPathFor(protocol: ProtocolKind): string;
}

/** The same object while nothing changes. */
export function useSetupView(): SetupView {
  const form = useSetupForm();
  const providers = useOnboardingProviders();
  const texts = useT();
  return useMemo(() => describeSetup(form, providers, texts), [form, providers, texts]);
}

function describeSetup(
  form: SetupForm,
  providers: readonly ProviderEntry[],
  texts: Translations,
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
    errorText: errorTextOf(form, texts),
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
    takesOwnPath: isConnection && !knownProvider,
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

function errorTextOf(form: SetupForm, texts: Translations): string | undefined {
  const { saveStatus, saveError, testStatus } = form;
  if (saveStatus !== 'error') return undefined;
  if (saveError) return saveError;
  const hasReason = testStatus.kind === 'fail' && testStatus.message !== '';
  return hasReason ? texts.testFailed.replace('%s', () => testStatus.message) : texts.saveFailed;
}
