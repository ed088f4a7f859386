// Actions of the official provider form: provider, protocol, key and model.
import type { ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { getOfficialOrigin } from '../../official-channel/official-route.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import {
  defaultModelId,
  detectLegacyLabelByApiKey,
  fetchProviderModelsLive,
  findProviderByLegacyLabel,
  modelIds,
  pickFetchedModelId,
  resolveModelFetchEndpoint,
} from '../catalog-migration.ts';
import { getOnboardingProviders, useCatalogStore } from '../catalog-store.ts';
import { clearOfficialLogin } from '../official-login.ts';
import { hostOf } from '../route-helpers.ts';
import { change, claimKey, getForm, untested } from './change.ts';
import { forgetRefusal, tryNewKey } from './connection-form.ts';
import { selectedProviderOf } from './targets.ts';
import { afterTypingPause, cancelTypingPause } from './typing-pause.ts';

const toastMs = 4000;
/** Shorter input is treated as an incomplete key. */
const minKeyLength = 11;

let fetchRun = 0;

/** Called on every change of the key field, in both modes. */
export function handleKeyChange(apiKey: string): void {
  const form = getForm();
  const isSameKey = apiKey.trim() !== '' && apiKey.trim() === form.apiKey.trim();
  cancelTypingPause();
  change({
    apiKey,
    keyHost: isSameKey ? form.keyHost : undefined,
    saveStatus: 'idle',
    saveError: null,
    authFailed: false,
  });
  if (form.configMode === 'connection') {
    forgetRefusal();
    afterTypingPause(tryNewKey);
    return;
  }
  const providers = getOnboardingProviders();
  const label = detectLegacyLabelByApiKey(apiKey, providers, useUIStore.getState().locale);
  const provider = findProviderByLegacyLabel(providers, label ?? form.selectedLabel);
  if (label && provider) {
    const isNew = provider !== selectedProviderOf(form, providers);
    change({
      selectedLabel: label,
      autoDetected: true,
      providerConfirmed: true,
      isProviderChosen: true,
      ...(isNew && { fetchedModels: null, selectedProtocol: null }),
      ...modelFor(provider),
    });
  } else {
    // A provider that was recognised from another key is no choice for this one.
    const isProviderChosen = form.isProviderChosen && !form.autoDetected;
    change({ autoDetected: false, isProviderChosen });
  }
  if (!provider || apiKey.trim().length < minKeyLength) {
    change({ fetchedModels: null });
  } else if (getForm().isProviderChosen) {
    // Otherwise the key may be for a provider that the user has yet to choose.
    afterTypingPause(() => fetchLiveModels(provider));
  }
}

/** Selects a provider by its label. */
export function handleProviderChange(selectedLabel: string): void {
  const provider = findProviderByLegacyLabel(getOnboardingProviders(), selectedLabel);
  cancelTypingPause();
  change({
    ...untested,
    selectedLabel,
    autoDetected: false,
    providerConfirmed: true,
    isProviderChosen: true,
    fetchedModels: null,
    selectedProtocol: null,
    ...(provider && modelFor(provider)),
  });
  if (provider && getForm().apiKey.trim().length >= minKeyLength) void fetchLiveModels(provider);
}

/** Selects one of the provider's protocols. */
export const handleProtocolChange = (selectedProtocol: ProtocolKind): void =>
  change({ ...untested, selectedProtocol });

/** Selects a model and returns to that model's default protocol. */
export const handleModelChange = (model: string): void =>
  change({ ...untested, model, selectedProtocol: null });

export async function handleRefreshProviders(): Promise<void> {
  change({ refreshingProviders: true, providerRefreshToast: null });
  const { ok } = await useCatalogStore.getState().refresh({ force: true });
  const providerRefreshToast = ok
    ? ({ kind: 'success', message: t('modelConfig.providersRefreshed') } as const)
    : ({ kind: 'error', message: t('modelConfig.providersNotRefreshed') } as const);
  change({ refreshingProviders: false, providerRefreshToast });
  setTimeout(() => {
    if (getForm().providerRefreshToast === providerRefreshToast) {
      change({ providerRefreshToast: null });
    }
  }, toastMs);
}

/** Fetches the provider's models. The result is dropped if another provider was selected since. */
export async function fetchLiveModels(provider: ProviderEntry): Promise<void> {
  const run = ++fetchRun;
  const apiKey = claimKey(hostOf(resolveModelFetchEndpoint(provider).baseUrl));
  change({ fetchingModels: apiKey !== '' });
  if (!apiKey) return;
  const wanted = getForm().model;
  const ids = await fetchProviderModelsLive(provider, apiKey).catch(() => []);
  if (run !== fetchRun) return;
  const { model } = getForm();
  const isStillChosen = selectedProviderOf(getForm(), getOnboardingProviders())?.id === provider.id;
  change({
    fetchingModels: false,
    ...(isStillChosen &&
      ids.length > 0 && {
        fetchedModels: ids,
        // Requests for a model that the provider no longer serves would fail.
        ...(model === wanted && { model: pickFetchedModelId(wanted, ids) }),
      }),
  });
}

/** For a save that comes before the model list: the catalog's default may be gone by now. */
export async function findListedModel(): Promise<void> {
  const form = getForm();
  const provider = selectedProviderOf(form, getOnboardingProviders());
  if (form.configMode === 'official' && provider && !form.fetchedModels) {
    await fetchLiveModels(provider);
  }
}

/** Cancels pending work when the screen closes. */
export function stopOfficialForm(): void {
  cancelTypingPause();
  fetchRun++;
}

function modelFor(provider: ProviderEntry): { model?: string } {
  const model = defaultModelId(provider);
  return !model || modelIds(provider).includes(getForm().model) ? {} : { model };
}

/** The login has stored its token as the live key; the token never enters the form. */
export function handleOfficialLogin(): void {
  change({ ...untested, storedKeyHost: hostOf(getOfficialOrigin()) });
  // The hidden key field must not take the token's place on the next save.
  if (getForm().configMode === 'official') change({ apiKey: '' });
}

export async function handleOfficialLogout(): Promise<void> {
  await clearOfficialLogin();
  if (getForm().storedKeyHost === hostOf(getOfficialOrigin())) change({ storedKeyHost: undefined });
}
