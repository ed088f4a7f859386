// Actions of the custom connection form: its base URL, model and protocol.
import type { ProtocolKind } from '@kivostrell/model-catalog/types';
import { endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import { withoutEndSlashes } from '../../../contracts/end-slashes.ts';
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

/** Called on every change of the base URL field. */
export function handleBaseUrlChange(customBaseUrl: string): void {
  dropProbes();
  dropModelList();
  // Clear the known provider too, or the catalog would restore its URL on every keystroke.
  change({ ...untested, ...unknownAddress, customBaseUrl, isConnectionEdited: true });
}

let checking: Promise<boolean> | undefined;

/** On blur or Enter: normalizes the base URL, then fetches its models. */
export async function normalizeCustomBaseUrl(): Promise<void> {
  checking = checkBaseUrl();
  if (await checking) await runFetchCustomModels();
}

/** False when the URL is invalid or was edited in the meantime. */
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

/** Pass the pasted URL first: normalizing may strip the endpoint that identifies the protocol. */
function detectProtocolHintFromUrls(...urls: string[]): ProtocolKind | null {
  for (const url of urls) {
    const path = withoutEndSlashes(url.replace(/[?#].*$/s, ''));
    const protocol = SETUP_CONCRETE_PROTOCOLS.find((kind) => path.endsWith(endpointSuffixes[kind]));
    if (protocol) return protocol;
  }
  return null;
}

/** Commits a model. This starts billed probes, so never call it on every keystroke. */
export function handleCustomModelChange(model: string): void {
  const customModel = model.trim();
  const form = getForm();
  const knownProvider =
    form.knownProvider ?? findKnownProvider(form.customBaseUrl.trim(), getProviders()) ?? null;
  change({
    ...untested,
    customModel,
    isConnectionEdited: true,
    authFailed: false,
    knownProvider,
    ...(!knownProvider && { probe: initialProbe }),
  });
  if (form.configMode === 'connection') void runProtocolProbes();
}

/** Discards the probe results of a key that failed everywhere, before another key is tried. */
export function forgetRefusal(): void {
  const { probeAttempted, probe, knownProvider } = getForm();
  if (!probeAttempted || knownProvider || hasConfirmedProtocol(probe)) return;
  dropProbes();
  change({ probe: initialProbe, probeAttempted: false, probeProgress: { done: 0, total: 0 } });
}

/** Fetches models and probes again for a key entered after the base URL. */
export async function tryNewKey(): Promise<void> {
  await runFetchCustomModels();
  await findProtocol();
}

/** Probes again while the protocol is unknown: the server may have started since the last try. */
export async function findProtocol(): Promise<void> {
  await checking;
  if (await joinProbes()) return;
  const { configMode, probe, knownProvider, authFailed } = getForm();
  const isKnown =
    probe.selected !== 'unknown' &&
    (knownProvider !== null || probe.isChosen || authFailed || hasConfirmedProtocol(probe));
  if (configMode === 'connection' && !isKnown) await runProtocolProbes();
}

/** Selects a protocol by hand, from a chip or the protocol menu. */
export const handleProtocolOverride = (selected: ProtocolKind): void =>
  change({
    ...untested,
    probe: { ...getForm().probe, selected, guessFallback: false, isChosen: true },
  });

/** Called on every change of the custom path under a chip. */
export const handleEndpointInput = (protocol: ProtocolKind, path: string): void =>
  change({ customEndpointInput: { ...getForm().customEndpointInput, [protocol]: path } });
