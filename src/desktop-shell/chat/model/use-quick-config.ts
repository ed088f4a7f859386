// The form state of the model dialog.
import { useEffect, useEffectEvent, useState } from 'react';
import { desktopAPI } from '../../../desktop-api.ts';
import {
  defaultModelId,
  detectLegacyLabelByApiKey,
  fetchProviderModelsLive,
  findProviderByLegacyLabel,
  modelIds,
  pickFetchedModelId,
} from '../../../model-config/catalog-migration.ts';
import { useOnboardingProviders } from '../../../model-config/catalog-store.ts';
import {
  migrateLegacyRelayRoute,
  providerRoute,
  readStoredKeyFor,
  relayRoute,
} from '../../../model-config/quick-config.ts';
import { readRouteValue } from '../../../store/ui/route-values.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';

const TYPING_PAUSE_MS = 600;
const MIN_KEY_LENGTH = 10;

function readStoredForm() {
  migrateLegacyRelayRoute();
  const isProxy = readRouteValue('kivoagent-connection-mode') === 'proxy';
  const model = readRouteValue('kivoagent-model');
  return {
    mode: (isProxy ? 'proxy' : 'direct') as 'proxy' | 'direct',
    selectedLabel: isProxy ? '' : readRouteValue('kivoagent-provider-label'),
    model: isProxy ? '' : model,
    apiKey: '',
    autoDetected: false,
    /** False while the provider is only that of the stored route. */
    isProviderChosen: false,
    proxyBaseUrl: isProxy ? readRouteValue('kivoagent-base-url') : '',
    proxyModel: isProxy ? model : '',
    proxyApiKey: '',
  };
}
type Form = ReturnType<typeof readStoredForm>;

export function useQuickConfig() {
  const providers = useOnboardingProviders();
  const locale = useUIStore((state) => state.locale);
  const [form, setForm] = useState(readStoredForm);
  const change = (fields: Partial<Form>) => setForm((old) => ({ ...old, ...fields }));
  const { mode, selectedLabel, model, apiKey } = form;
  const provider = findProviderByLegacyLabel(providers, selectedLabel);
  const route =
    mode === 'proxy'
      ? relayRoute({ baseUrl: form.proxyBaseUrl, model: form.proxyModel, apiKey: form.proxyApiKey })
      : provider && providerRoute(provider, { selectedLabel, model, apiKey });

  const selectProvider = (label: string, autoDetected = false) => {
    const chosen = findProviderByLegacyLabel(providers, label);
    const keepsModel = !chosen || chosen === provider || modelIds(chosen).includes(model);
    const nextModel = keepsModel ? model : (defaultModelId(chosen) ?? model);
    change({ selectedLabel: label, autoDetected, isProviderChosen: true, model: nextModel });
  };
  const typeKey = (key: string) => {
    // A provider that was recognised from another key is no choice for this one.
    const isProviderChosen = form.isProviderChosen && !form.autoDetected;
    change({ apiKey: key, autoDetected: false, isProviderChosen });
    const label = detectLegacyLabelByApiKey(key.trim(), providers, locale);
    if (label) selectProvider(label, true);
  };

  const [hasStoredKey, setHasStoredKey] = useState(false);
  const [isFetching, setFetching] = useState(false);
  const [isTypingUrl, setTypingUrl] = useState(false);
  const [fetched, setFetched] = useState<string[]>();
  const baseUrl = route?.baseUrl ?? '';
  const typedKey = route?.apiKey.trim() ?? '';
  // The key may be for a provider that the user has yet to choose.
  const mayTryKey = mode === 'proxy' || typedKey === '' || form.isProviderChosen;
  const listModels = useEffectEvent(async (key: string) => {
    if (mode === 'direct' && provider) return fetchProviderModelsLive(provider, key);
    const request = { baseUrl, apiKey: key, isAnthropic: route?.protocol === 'anthropic' };
    return desktopAPI()?.fetchModels?.(request);
  });
  useEffect(() => {
    let isCurrent = true;
    setFetched(undefined);
    setFetching(false);
    const storedKey = readStoredKeyFor(baseUrl);
    void storedKey.then((key) => isCurrent && setHasStoredKey(key !== ''));
    const timer = setTimeout(async () => {
      const key = typedKey || (await storedKey);
      // Half an address may be that of another server, which must not get the key.
      if (!isCurrent || isTypingUrl || !mayTryKey) return;
      if (!URL.canParse(baseUrl) || key.length < MIN_KEY_LENGTH) return;
      setFetching(true);
      const ids = await listModels(key).catch(() => undefined);
      if (!isCurrent) return;
      setFetching(false);
      if (!ids?.length) return;
      setFetched(ids);
      setForm((old) =>
        mode === 'direct'
          ? { ...old, model: pickFetchedModelId(old.model, ids) }
          : { ...old, proxyModel: old.proxyModel || (ids[0] ?? '') },
      );
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [mode, baseUrl, typedKey, isTypingUrl, mayTryKey]);

  const models = fetched ?? (mode === 'direct' && provider ? modelIds(provider) : []);
  return {
    form,
    route,
    providers,
    models,
    hasStoredKey,
    isFetching,
    setTypingUrl,
    change,
    selectProvider,
    typeKey,
  };
}
