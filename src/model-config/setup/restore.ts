// Fills the form from the live route when the screen opens, or from a saved config for preview.
// Neither changes the live route.
import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { endpointUrl } from '@kivostrell/protocol-proxy/endpoint-url';
import {
  getOfficialOrigin,
  isOfficialChannelBaseUrl,
  isOfficialTrialChannel,
  isTrialChannelLive,
} from '../../official-channel/official-route.ts';
import { readRouteValue, writeRouteValue } from '../../store/ui/route-values.ts';
import { buildFormValuesFromSaved } from '../activate-saved-config.ts';
import { findKnownProvider, findProviderByLegacyLabel, modelIds } from '../catalog-migration.ts';
import {
  catalogLoaded,
  getOnboardingProviders,
  getProviders,
  useCatalogStore,
} from '../catalog-store.ts';
import { hostOf, stripVersionPath } from '../route-helpers.ts';
import { readLiveRouteAndKey } from '../route-keys.ts';
import { getSavedConfigApiKey, type SavedModelConfig } from '../saved-configs.ts';
import { change, getForm, targetHostOf, untested } from './change.ts';
import {
  emptyForm,
  initialProbe,
  type ProbeRow,
  type SetupForm,
  type SetupMode,
  useSetupForm,
} from './form.ts';
import { dropModelList } from './model-list.ts';
import { fetchLiveModels, stopOfficialForm } from './official-form.ts';
import { dropProbes } from './probe-run.ts';
import { loadConnectionProbeSnapshot } from './probe-snapshots.ts';
import {
  catalogProbeForProvider,
  catalogTargetOf,
  isConcreteProtocol,
  selectedProviderOf,
  targetAt,
} from './targets.ts';

/** A missing value is an empty string. */
interface ResolvedRoute {
  savedMode: string;
  savedLabel: string;
  savedProvider: string;
  savedModel: string;
  savedBaseUrl: string;
  savedProtocol: string;
  savedEndpointPath: string;
}

let openScreen: object | undefined;
let previewRun = 0;
/** What was typed when the screen closed, so that a look elsewhere doesn't lose it. Has no key. */
let unsavedConnection: ResolvedRoute | undefined;

/**
 * For the screen's mount effect; returns the clean-up, which also clears every key. A save keeps
 * running after the screen closes, and reopening during it shows the form unchanged.
 */
export function openSetup(): () => void {
  const screen = {};
  openScreen = screen;
  void useCatalogStore.getState().refresh();
  if (!getForm().saving) {
    useSetupForm.setState(emptyForm, true);
    void restoreLiveRoute(() => openScreen === screen);
  }
  return () => {
    if (openScreen !== screen) return;
    openScreen = undefined;
    if (!getForm().saving) forgetForm();
  };
}

export const isSetupOpen = (): boolean => openScreen !== undefined;

export function forgetForm(): void {
  previewRun++;
  stopOfficialForm();
  dropProbes();
  dropModelList();
  unsavedConnection = unsavedConnectionOf(getForm());
  useSetupForm.setState(emptyForm, true);
}

function unsavedConnectionOf(form: SetupForm): ResolvedRoute | undefined {
  if (!form.isConnectionEdited || form.configMode !== 'connection') return undefined;
  return {
    savedMode: form.configMode,
    savedLabel: '',
    savedProvider: '',
    savedModel: form.customModel,
    savedBaseUrl: form.customBaseUrl,
    savedProtocol: '',
    savedEndpointPath: '',
  };
}

async function restoreLiveRoute(isOpen: () => boolean): Promise<void> {
  if (getProviders().length === 0) await catalogLoaded();
  if (!isOpen()) return;
  const route: ResolvedRoute = {
    savedMode: readRouteValue('kivoagent-config-mode'),
    savedLabel: readRouteValue('kivoagent-provider-label'),
    savedProvider: readRouteValue('kivoagent-provider'),
    savedModel: readRouteValue('kivoagent-model'),
    savedBaseUrl: readRouteValue('kivoagent-base-url'),
    savedProtocol: readRouteValue('kivoagent-protocol'),
    savedEndpointPath: readRouteValue('kivoagent-endpoint-path'),
  };
  applyResolvedConfigToForm(route);
  const host = hostOf(route.savedBaseUrl) || targetHostOf(getForm());
  // Only after `host` was read: the stored key belongs to the live route.
  if (unsavedConnection) {
    applyResolvedConfigToForm(unsavedConnection);
    change({ customModel: unsavedConnection.savedModel, isConnectionEdited: true });
  }
  const { apiKey } = await readLiveRouteAndKey();
  if (!isOpen() || !apiKey) return;
  change({ storedKeyHost: host });
  // Don't overwrite a key that was typed in the meantime, and never show a login token.
  if (getForm().apiKey || isOfficialChannelBaseUrl(route.savedBaseUrl)) return;
  applyRestoredKey(apiKey, host);
  const provider = selectedProviderOf(getForm(), getOnboardingProviders());
  if (provider && getForm().configMode === 'official') await fetchLiveModels(provider);
}

/** Fills in the key only if the form targets the host it was saved for. */
function applyRestoredKey(apiKey: string, host: string): void {
  const isTarget = targetHostOf(getForm()) === host;
  change({
    knownKeys: { ...getForm().knownKeys, [host]: apiKey },
    ...(isTarget && { apiKey, keyHost: host }),
  });
}

/** Fills the form from a saved config without changing the live route. */
export async function previewSavedConfig(entry: SavedModelConfig): Promise<void> {
  const run = ++previewRun;
  const apiKey = entry.hasKey ? await getSavedConfigApiKey(entry.id) : '';
  if (run !== previewRun || !openScreen) return;
  const values = buildFormValuesFromSaved(entry, apiKey);
  dropProbes();
  dropModelList();
  stopOfficialForm();
  change({
    ...untested,
    apiKey: '',
    keyHost: undefined,
    isConnectionEdited: false,
    authFailed: false,
    fetchingModels: false,
    fetchedModels: null,
    probeAttempted: false,
  });
  applyResolvedConfigToForm({
    savedMode: values.configMode,
    savedLabel: values.selectedLabel,
    savedProvider: values.provider,
    savedModel: values.model,
    savedBaseUrl: values.baseUrl,
    savedProtocol: values.protocol,
    savedEndpointPath: values.endpointPath,
  });
  const host = hostOf(values.baseUrl) || targetHostOf(getForm());
  if (apiKey) applyRestoredKey(apiKey, host);
  else change({ apiKey: '', keyHost: undefined });
  change({ previewedConfigId: entry.id });
}

/** Switches the tab and remembers it for the next time the screen opens. */
export function selectConfigMode(configMode: SetupMode): void {
  change({ ...untested, configMode });
  // The stored mode is also what identifies a live trial route.
  if (configMode === 'trial' || isTrialChannelLive()) return;
  writeRouteValue('kivoagent-config-mode', configMode);
}

const connectionLabels = ['Proxy', 'OpenAI Compatible', 'API 连接', 'API Connection'];

function applyResolvedConfigToForm(route: ResolvedRoute): void {
  const { savedMode, savedLabel, savedModel, savedBaseUrl } = route;
  const isFirstSetup = !savedMode && !savedLabel && !savedModel && getOfficialOrigin() !== '';
  if (isFirstSetup || isOfficialTrialChannel(savedMode, savedBaseUrl)) {
    change({ configMode: 'trial' });
    return;
  }
  const isConnection = isConnectionRoute(route, getProviders());
  const isProviderLabel = savedLabel !== '' && !connectionLabels.includes(savedLabel);
  change({
    configMode: isConnection ? 'connection' : 'official',
    ...(isProviderLabel && {
      selectedLabel: savedLabel,
      providerConfirmed: true,
      isProviderChosen: false,
    }),
    ...(isConnection ? connectionFieldsOf(route) : officialFieldsOf(route)),
    // The stored mode follows the last opened tab, so a provider's route can have mode `connection`.
    ...(savedModel && (isProviderLabel || !isConnection) && { model: savedModel }),
    ...(savedModel && isConnection && { customModel: savedModel }),
  });
}

function isConnectionRoute(route: ResolvedRoute, providers: readonly ProviderEntry[]): boolean {
  const { savedMode, savedLabel, savedProvider, savedBaseUrl } = route;
  if (savedMode === 'connection' || connectionLabels.includes(savedLabel)) return true;
  const provider = findProviderByLegacyLabel(providers, savedLabel);
  const isClaimed = provider?.protocols.some(({ baseUrl }) => baseUrl === savedBaseUrl);
  return savedProvider === 'custom' && savedBaseUrl !== '' && !isClaimed;
}

const officialFieldsOf = ({ savedBaseUrl, savedProtocol }: ResolvedRoute): Partial<SetupForm> => ({
  ...(savedBaseUrl && { customBaseUrl: stripVersionPath(savedBaseUrl) }),
  selectedProtocol: isConcreteProtocol(savedProtocol) ? savedProtocol : null,
  knownProvider: null,
  urlCorrection: null,
});

function connectionFieldsOf(route: ResolvedRoute): Partial<SetupForm> {
  const { savedModel, savedBaseUrl, savedProtocol } = route;
  const displayBaseUrl = stripVersionPath(savedBaseUrl);
  const snapshot = loadConnectionProbeSnapshot(displayBaseUrl, savedModel);
  const protocol = isConcreteProtocol(savedProtocol) ? savedProtocol : undefined;
  const knownProvider = findKnownProvider(displayBaseUrl, getProviders()) ?? null;
  const shared = {
    knownProvider,
    detectedProtocol: null,
    urlCorrection: null,
    customFetchedModels: null,
  };
  if (knownProvider?.protocols.length) {
    const target = catalogTargetOf(knownProvider, savedModel, protocol);
    const probe = catalogProbeForProvider(knownProvider, savedModel, target.protocol);
    return {
      ...shared,
      customBaseUrl: target.baseUrl,
      hintedProtocol: target.protocol,
      probe: snapshot ? { ...snapshot.probe, selected: target.protocol } : probe,
      ...modelsOf(savedModel, snapshot?.models, modelIds(knownProvider)),
    };
  }
  const known = snapshot?.probe ?? initialProbe;
  const row = protocol && savedRowOf(route, displayBaseUrl, known[protocol]);
  return {
    ...shared,
    customBaseUrl: displayBaseUrl,
    hintedProtocol: null,
    probe: protocol
      ? { ...known, selected: protocol, isChosen: true, ...(row && { [protocol]: row }) }
      : known,
    ...modelsOf(savedModel, snapshot?.models),
  };
}

/** The saved endpoint relative to the displayed base URL; keeps a probe result only if it matches. */
function savedRowOf(route: ResolvedRoute, displayBaseUrl: string, known: ProbeRow) {
  const { savedBaseUrl, savedProtocol, savedEndpointPath } = route;
  if (!isConcreteProtocol(savedProtocol) || !hostOf(savedBaseUrl)) return undefined;
  const { pathname } = endpointUrl(savedBaseUrl, savedProtocol, savedEndpointPath);
  const { baseUrl, endpointPath: endpoint } = targetAt(displayBaseUrl, savedProtocol, pathname);
  return known.endpoint === endpoint ? known : { status: 'idle' as const, baseUrl, endpoint };
}

function modelsOf(model: string, ...lists: (readonly string[] | undefined)[]): Partial<SetupForm> {
  const ids = [...new Set([model, ...lists.flatMap((list) => list ?? [])])].filter(Boolean);
  return ids.length > 1 ? { customFetchedModels: ids } : {};
}
