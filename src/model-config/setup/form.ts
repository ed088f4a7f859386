// The state of the setup screen while it is open. Nothing here is persisted, and the API key is
// only sent to the host it is bound to.
import type { ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { create } from 'zustand';
import type { SetupProbeStatus } from '../probe-decisions.ts';

/** `trial`: the official account. `official`: a catalog provider. `connection`: a custom base URL. */
export type SetupMode = 'trial' | 'official' | 'connection';

export interface ProbeRow {
  status: SetupProbeStatus;
  baseUrl?: string | undefined;
  /** The endpoint's path below the base address. */
  endpoint?: string | undefined;
  /** For the tooltip. */
  evidence?: string | undefined;
  latencyMs?: number | undefined;
}

export interface ProtocolProbe extends Record<ProtocolKind, ProbeRow> {
  selected: ProtocolKind | 'unknown';
  /** Selected by the user or a saved config, so probes don't change it. */
  isChosen?: boolean | undefined;
  /** Nothing was found: the selection is a guess. */
  guessFallback: boolean;
}

export type TestStatus =
  | { kind: 'idle' | 'testing' }
  | { kind: 'ok' | 'slow'; message: string; latencyMs: number }
  | {
      kind: 'fail';
      message: string;
      latencyMs?: number | undefined;
      /** The HTTP status; 0 when the host was unreachable. */
      status?: number | undefined;
    };

export interface ProviderRefreshToast {
  kind: 'success' | 'error';
  message: string;
}

export interface SetupForm {
  configMode: SetupMode;
  /** Shared by both modes. */
  apiKey: string;
  /** The host the key was sent to or saved for; absent until then. */
  keyHost?: string | undefined;
  /** The keys bound to each host since the screen opened. */
  knownKeys: Readonly<Record<string, string>>;
  /** The host of the live route, while a key is stored for it. */
  storedKeyHost?: string | undefined;

  /** Label of the chosen provider in either language; empty before a choice. */
  selectedLabel: string;
  providerConfirmed: boolean;
  /** False while the provider is only that of the live route or of a saved config. */
  isProviderChosen: boolean;
  /** The provider was recognised from the key. */
  autoDetected: boolean;
  /** Null means the provider's default. */
  selectedProtocol: ProtocolKind | null;
  model: string;
  fetchedModels: readonly string[] | null;
  fetchingModels: boolean;
  refreshingProviders: boolean;
  providerRefreshToast: ProviderRefreshToast | null;

  /** Without a trailing `/v1`. */
  customBaseUrl: string;
  customModel: string;
  /** The base URL or the model was typed and not saved yet. */
  isConnectionEdited: boolean;
  /** Null means the user types the model name. */
  customFetchedModels: readonly string[] | null;
  customFetchingModels: boolean;
  /** The server was asked for its models, and listed none. */
  hasNoModelList: boolean;
  /** The catalog provider that the address belongs to. */
  knownProvider: ProviderEntry | null;
  hintedProtocol: ProtocolKind | null;
  /** The protocol detected while fetching the model list. */
  detectedProtocol: ProtocolKind | null;
  /** Set when normalizing changed the base URL. */
  urlCorrection: { original: string; corrected: string } | null;
  probe: ProtocolProbe;
  probeProgress: { done: number; total: number };
  probeAttempted: boolean;
  /** The provider refused the key. */
  authFailed: boolean;
  /** The path that was typed under each protocol's chip. */
  customEndpointInput: Record<ProtocolKind, string>;

  testStatus: TestStatus;
  saving: boolean;
  saveStatus: 'idle' | 'success' | 'error';
  /** Why the save did not happen, where the test has no message of its own. */
  saveError: string | null;
  /** The test failed: the save may be repeated without it. */
  forceSaveAllowed: boolean;
  /** The saved config that was filled in; otherwise it was the live route. */
  previewedConfigId?: string | undefined;
  /** Incremented to reload the list of saved configs (`reloadKey`). */
  savedConfigsVersion: number;
}

const idleRow: ProbeRow = { status: 'idle' };

export const initialProbe: ProtocolProbe = {
  anthropic: idleRow,
  'openai-chat': idleRow,
  'openai-responses': idleRow,
  selected: 'unknown',
  guessFallback: false,
};

/** Resets everything that was detected about a base URL. */
export const unknownAddress = {
  customFetchedModels: null,
  hasNoModelList: false,
  knownProvider: null,
  hintedProtocol: null,
  detectedProtocol: null,
  urlCorrection: null,
  probe: initialProbe,
  probeProgress: { done: 0, total: 0 },
  probeAttempted: false,
  authFailed: false,
} satisfies Partial<SetupForm>;

export const emptyForm: SetupForm = {
  configMode: 'official',
  apiKey: '',
  knownKeys: {},
  selectedLabel: '',
  providerConfirmed: false,
  isProviderChosen: false,
  autoDetected: false,
  selectedProtocol: null,
  model: '',
  fetchedModels: null,
  fetchingModels: false,
  refreshingProviders: false,
  providerRefreshToast: null,
  customBaseUrl: '',
  customModel: '',
  isConnectionEdited: false,
  customFetchingModels: false,
  ...unknownAddress,
  customEndpointInput: { anthropic: '', 'openai-chat': '', 'openai-responses': '' },
  testStatus: { kind: 'idle' },
  saving: false,
  saveStatus: 'idle',
  saveError: null,
  forceSaveAllowed: false,
  savedConfigsVersion: 0,
};

export const useSetupForm = create<SetupForm>()(() => emptyForm);
