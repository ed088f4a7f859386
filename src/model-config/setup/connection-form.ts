// The form for an address that people type: the address itself, its model and its protocol.
import type { ProtocolKind } from '@kivostrell/model-catalog/types';
import { endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import { messageOf } from '../../../contracts/message-of.ts';
import { findKnownProvider, modelIds } from '../catalog-migration.ts';
import { getProviders } from '../catalog-store.ts';
import { hasConfirmedProtocol, SETUP_CONCRETE_PROTOCOLS } from '../probe-decisions.ts';
import { normalizeBaseUrl } from '../provider-clients.ts';
import { stripVersionPath } from '../route-helpers.ts';
import { change, getForm, untested } from './change.ts';
import { initialProbe, unknownAddress } from './form.ts';
import { dropModelList, runFetchCustomModels } from './model-list.ts';
import { dropProbes, joinProbes, runProtocolProbes } from './probe-run.ts';
import { catalogTargetOf } from './targets.ts';

/** Every change of the address field. */
export function handleBaseUrlChange(customBaseUrl: string): void {
  dropProbes();
  dropModelList();
  // Without its provider: the catalog would put its own address back at every key.
  change({ ...untested, ...unknownAddress, customBaseUrl });
}

let checking: Promise<boolean> | undefined;

/** When the address field is left or Enter is pressed: checks the address, then lists its models. */
export async function normalizeCustomBaseUrl(): Promise<void> {
  checking = checkBaseUrl();
  if (await checking) await runFetchCustomModels();
}

/** Whether the address is one, and still the form's. */
async function checkBaseUrl(): Promise<boolean> {
  const pasted = getForm().customBaseUrl.trim();
  if (!pasted) return false;
  try {
    const { canonical } = await normalizeBaseUrl(pasted);
    if (getForm().customBaseUrl.trim() !== pasted) return false;
    applyBaseUrl(pasted, canonical);
    return true;
  } catch (error) {
    const message = messageOf(error);
    console.warn('[SetupScreen] normalizeBaseUrl failed:', message);
    return false;
  }
}

function applyBaseUrl(pasted: string, canonical: string): void {
  const visible = stripVersionPath(canonical) || pasted;
  const hintedProtocol = detectProtocolHintFromUrls(pasted, canonical);
  const knownProvider = findKnownProvider(canonical, getProviders()) ?? null;
  if (knownProvider?.protocols.length) {
    const ids = modelIds(knownProvider);
    const corrected = catalogTargetOf(knownProvider, getForm().customModel || ids[0]).baseUrl;
    change({
      hintedProtocol,
      knownProvider,
      customBaseUrl: corrected,
      urlCorrection: corrected === pasted ? null : { original: pasted, corrected },
      customFetchedModels: ids.length > 0 ? ids : null,
    });
  } else if (visible === pasted) {
    change({ hintedProtocol, knownProvider: null });
  } else {
    change({
      ...untested,
      hintedProtocol,
      knownProvider: null,
      customBaseUrl: visible,
      urlCorrection: { original: pasted, corrected: visible },
      probe: initialProbe,
      customFetchedModels: null,
    });
  }
}

/** What was pasted tells most: cleaning it may take the endpoint away. */
function detectProtocolHintFromUrls(...urls: string[]): ProtocolKind | null {
  for (const url of urls) {
    const path = url.replace(/[?#].*$/s, '').replace(/\/+$/, '');
    const protocol = SETUP_CONCRETE_PROTOCOLS.find((kind) => path.endsWith(endpointSuffixes[kind]));
    if (protocol) return protocol;
  }
  return null;
}

/** A model chosen, or typed and confirmed: it starts paid probes, so never call it for each key. */
export function handleCustomModelChange(model: string): void {
  const customModel = model.trim();
  const form = getForm();
  const knownProvider =
    form.knownProvider ?? findKnownProvider(form.customBaseUrl.trim(), getProviders()) ?? null;
  change({
    ...untested,
    customModel,
    authFailed: false,
    knownProvider,
    ...(!knownProvider && { probe: initialProbe }),
  });
  if (form.configMode === 'connection') void runProtocolProbes();
}

/** Results of a key that worked nowhere say nothing about the next one. */
export function forgetRefusal(): void {
  const { probeAttempted, probe, knownProvider } = getForm();
  if (!probeAttempted || knownProvider || hasConfirmedProtocol(probe)) return;
  dropProbes();
  change({ probe: initialProbe, probeAttempted: false, probeProgress: { done: 0, total: 0 } });
}

/** A key that was typed after the address, and perhaps after the model. */
export async function tryNewKey(): Promise<void> {
  await runFetchCustomModels();
  await findProtocol();
}

/** Probes only while nobody knows the protocol: a server may have been started since the last try. */
export async function findProtocol(): Promise<void> {
  await checking;
  if (await joinProbes()) return;
  const { configMode, probe, knownProvider, authFailed } = getForm();
  const isKnown =
    probe.selected !== 'unknown' &&
    (knownProvider !== null || probe.isChosen || authFailed || hasConfirmedProtocol(probe));
  if (configMode === 'connection' && !isKnown) await runProtocolProbes();
}

/** A click on a chip or a choice in the protocol summary. */
export const handleProtocolOverride = (selected: ProtocolKind): void =>
  change({
    ...untested,
    probe: { ...getForm().probe, selected, guessFallback: false, isChosen: true },
  });

/** The text under a chip. */
export const handleEndpointInput = (protocol: ProtocolKind, path: string): void =>
  change({ customEndpointInput: { ...getForm().customEndpointInput, [protocol]: path } });
