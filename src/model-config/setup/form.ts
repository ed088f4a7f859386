// What the set-up screen holds while it is open. Screens draw it and call the operations beside it;
// nothing here is stored, and the key leaves only for the host that it belongs to.
import type { ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { create } from 'zustand';
import type { SetupProbeStatus } from '../probe-decisions.ts';

/** `official`: a provider's own endpoint from the catalog. `connection`: an address that was typed. */
export type SetupMode = 'official' | 'connection';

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
  /** By a person or a saved route: probes leave the selection as it is. */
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
      /** What the address answered with; 0 when it didn't. */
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
  /** The host that has seen the key or that it was saved for; absent while it is only typed. */
  keyHost?: string | undefined;
  /** By host: keys that were sent there or saved for it, while the screen is open. */
  knownKeys: Readonly<Record<string, string>>;
  /** The host of the live route, while a key is stored for it. */
  storedKeyHost?: string | undefined;

  /** Label of the chosen provider in either language; empty before a choice. */
  selectedLabel: string;
  providerConfirmed: boolean;
  /** The provider was recognised from the key. */
  autoDetected: boolean;
  /** None follows the provider's default. */
  selectedProtocol: ProtocolKind | null;
  model: string;
  fetchedModels: readonly string[] | null;
  fetchingModels: boolean;
  refreshingProviders: boolean;
  providerRefreshToast: ProviderRefreshToast | null;

  /** Without a closing `/v1`. */
  customBaseUrl: string;
  customModel: string;
  /** None: people type the model. */
  customFetchedModels: readonly string[] | null;
  customFetchingModels: boolean;
  /** The catalog provider that the address belongs to. */
  knownProvider: ProviderEntry | null;
  hintedProtocol: ProtocolKind | null;
  /** The one that the address listed its models in. */
  spokenProtocol: ProtocolKind | null;
  /** The address was replaced; show both. */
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
  savedConfigPreviewReady: boolean;
  /** Rises when the list of saved routes should be read again (`reloadKey`). */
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

/** What becomes known of an address, before anything is. */
export const unknownAddress = {
  customFetchedModels: null,
  knownProvider: null,
  hintedProtocol: null,
  spokenProtocol: null,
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
  autoDetected: false,
  selectedProtocol: null,
  model: '',
  fetchedModels: null,
  fetchingModels: false,
  refreshingProviders: false,
  providerRefreshToast: null,
  customBaseUrl: '',
  customModel: '',
  customFetchingModels: false,
  ...unknownAddress,
  customEndpointInput: { anthropic: '', 'openai-chat': '', 'openai-responses': '' },
  testStatus: { kind: 'idle' },
  saving: false,
  saveStatus: 'idle',
  saveError: null,
  forceSaveAllowed: false,
  savedConfigPreviewReady: false,
  savedConfigsVersion: 0,
};

export const useSetupForm = create<SetupForm>()(() => emptyForm);
