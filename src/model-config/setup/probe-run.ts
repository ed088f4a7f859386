// Probes each protocol at a base URL. Every probe is a billed request, so runs start only on a
// user action and stop early. The results of a superseded run are dropped.
import type { ProtocolKind } from '@kivostrell/model-catalog/types';
import { endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import { withoutEndSlashes } from '../../../contracts/end-slashes.ts';
import type { ProbeCheckRequest, ProbeCheckResult } from '../../../contracts/ipc/model-route.ts';
import {
  chooseSelectedProtocolAfterProbe,
  type SetupProbeStatus,
  shouldProbeResponsesAfterPrimary,
  shouldSkipRemainingProtocolCandidates,
} from '../probe-decisions.ts';
import { probeEndpoint } from '../provider-clients.ts';
import { hostOf, stripVersionPath } from '../route-helpers.ts';
import { change, claimKey, getForm } from './change.ts';
import { initialProbe, type ProbeRow } from './form.ts';
import { saveConnectionProbeSnapshot } from './probe-snapshots.ts';
import {
  catalogProbeForProvider,
  catalogTargetOf,
  defaultEndpointFor,
  offers,
  type SetupTarget,
  targetAt,
} from './targets.ts';

const probeTimeoutMs = 5000;
const retryMs = 2000;

let currentRun = 0;
let running: Promise<void> | undefined;

/** Probes with the form's base URL, key and model. */
export function runProtocolProbes(): Promise<void> {
  const run = probeProtocols().finally(() => {
    if (running === run) running = undefined;
  });
  running = run;
  return run;
}

/** Waits for the run in flight; false when there is none. */
export async function joinProbes(): Promise<boolean> {
  if (!running) return false;
  await running;
  return true;
}

async function probeProtocols(): Promise<void> {
  const run = ++currentRun;
  const { customBaseUrl, customModel: model, knownProvider } = getForm();
  resetRows();
  const apiKey = claimKey(hostOf(customBaseUrl));
  if (!apiKey || !model) return;
  const candidates = {
    anthropic: candidatesOf('anthropic'),
    'openai-chat': candidatesOf('openai-chat'),
    'openai-responses': candidatesOf('openai-responses'),
  };
  const total = Object.values(candidates).flat().length;
  change({ probeAttempted: true, authFailed: false, probeProgress: { done: 0, total } });

  let wasRefused = false;
  let isUnreachable = false;
  const ranks = new Map<ProtocolKind, number>();
  const probeAll = async (protocol: ProtocolKind) => {
    if (candidates[protocol].length > 0) setRow(protocol, { status: 'probing' });
    for (const { baseUrl, endpointPath } of candidates[protocol]) {
      const request = { baseUrl, endpointPath, apiKey, protocol, model };
      const { row, httpStatus } = await probeCandidate(request);
      if (run !== currentRun) return;
      wasRefused ||= httpStatus === 401;
      isUnreachable ||= row.status === 'fail';
      // The usual path comes first, and stays unless another one does better.
      const rank = rankOf(row.status, httpStatus);
      if (rank > (ranks.get(protocol) ?? -1)) {
        ranks.set(protocol, rank);
        setRow(protocol, row);
      }
      change({ probeProgress: { done: getForm().probeProgress.done + 1, total } });
      // Other paths won't help with a rejected key or an unreachable host.
      const isOver = httpStatus === 401 || isUnreachable;
      if (isOver || shouldSkipRemainingProtocolCandidates(row.status)) return;
    }
  };
  await Promise.all([probeAll('anthropic'), probeAll('openai-chat')]);
  if (run !== currentRun) return;
  if (!isUnreachable && shouldProbeResponsesAfterPrimary(getForm().probe)) {
    await probeAll('openai-responses');
    if (run !== currentRun) return;
  }

  const { probe } = getForm();
  const found = chooseSelectedProtocolAfterProbe(probe, {
    catalogProtocols: knownProvider?.protocols.map(({ protocol }) => protocol),
    catalogDefaultProtocol: knownProvider && catalogTargetOf(knownProvider, model).protocol,
  });
  const choice = probe.isChosen ? {} : found;
  const hasChat = probe[found.selected].status === 'ok';
  // If no chat request worked, prefer the protocol of the pasted URL, then an endpoint that exists:
  // its model may still be loading, or have another name.
  const { hintedProtocol, detectedProtocol } = getForm();
  const reachable = [...ranks.keys()].find((kind) => ranks.get(kind) === 2);
  const isUndecided = !knownProvider && !probe.isChosen && !hasChat;
  const likely = isUndecided && (hintedProtocol ?? reachable ?? detectedProtocol);
  change({
    probe: { ...probe, ...choice, ...(likely && { selected: likely, guessFallback: false }) },
    probeProgress: { done: total, total },
    authFailed: wasRefused && !hasChat,
  });
  saveConnectionProbeSnapshot(getForm());
}

/** Clears the rows, so that none keeps the state of an earlier run. */
function resetRows(): void {
  const { knownProvider, customModel, probe } = getForm();
  const fresh = knownProvider
    ? catalogProbeForProvider(knownProvider, customModel, catalogTargetOf(knownProvider).protocol)
    : initialProbe;
  const { selected, guessFallback, isChosen } = probe;
  change({
    probe: { ...fresh, selected, guessFallback, isChosen },
    probeProgress: { done: 0, total: 0 },
  });
}

/** Probes a custom path, with the model if one is set. */
export async function runCustomEndpointProbe(protocol: ProtocolKind, path: string): Promise<void> {
  const run = ++currentRun;
  const { customBaseUrl, customModel: model } = getForm();
  const endpoint = path.trim();
  const baseUrl = withoutEndSlashes(customBaseUrl.trim());
  const apiKey = endpoint ? claimKey(hostOf(baseUrl)) : '';
  if (!apiKey) return;
  setRow(protocol, { status: 'probing', endpoint });
  const request = { baseUrl, endpointPath: endpoint, apiKey, protocol, model: model || undefined };
  const { row, httpStatus } = await probeCandidate(request);
  if (run !== currentRun) return;
  setRow(protocol, { ...row, baseUrl: undefined, endpoint });
  if (httpStatus === 401) change({ authFailed: true });
  if (row.status !== 'ok') return;
  change({
    probe: { ...getForm().probe, selected: protocol, guessFallback: false, isChosen: true },
  });
}

/** Discards the results of probes in flight. */
export function dropProbes(): void {
  currentRun++;
  running = undefined;
}

/** The endpoints to try: the catalog's, or else the path with and without the version. */
function candidatesOf(protocol: ProtocolKind): SetupTarget[] {
  const { knownProvider, customBaseUrl, customModel } = getForm();
  if (knownProvider) {
    return offers(knownProvider, protocol)
      ? [catalogTargetOf(knownProvider, customModel, protocol)]
      : [];
  }
  const baseUrl = stripVersionPath(customBaseUrl);
  const paths = new Set([defaultEndpointFor(protocol, baseUrl), endpointSuffixes[protocol]]);
  return [...paths].map((path) => targetAt(baseUrl, protocol, path));
}

async function probeCandidate(
  request: Omit<ProbeCheckRequest, 'timeoutMs'> & { endpointPath: string },
): Promise<{ row: ProbeRow; httpStatus?: number | undefined }> {
  const { baseUrl, endpointPath: endpoint } = request;
  try {
    const result = await probeWithRetry({ ...request, timeoutMs: probeTimeoutMs });
    const status = statusFromProbe(result);
    const { latencyMs } = result;
    const row = { status, baseUrl, endpoint, latencyMs, evidence: evidenceOf(status, result) };
    return { row, httpStatus: result.status };
  } catch (error) {
    const evidence = (error instanceof Error && error.message) || 'probe failed';
    return { row: { status: 'fail', baseUrl, endpoint, evidence } };
  }
}

/** Retries once after a rate limit. */
async function probeWithRetry(request: ProbeCheckRequest): Promise<ProbeCheckResult> {
  const result = await probeEndpoint(request);
  if (result.status !== 429) return result;
  console.info('[setup] 429 on', request.endpointPath, '→ retry after 2s');
  await new Promise((resolve) => setTimeout(resolve, retryMs));
  return probeEndpoint(request);
}

function statusFromProbe({
  endpointReachable,
  chatWorked,
  hasContentResponse,
}: ProbeCheckResult): 'ok' | 'reachable-only' | 'fail' {
  if (chatWorked && hasContentResponse) return 'ok';
  return endpointReachable ? 'reachable-only' : 'fail';
}

function evidenceOf(status: SetupProbeStatus, result: ProbeCheckResult): string {
  if (result.error) return result.error;
  if (status === 'ok') return `${result.latencyMs}ms`;
  if (status === 'fail') return 'unreachable';
  return `endpoint reachable but chat failed (status ${result.status ?? '?'})`;
}

/** A 404 ranks lower: the server is up, but has no chat endpoint at this path. */
function rankOf(status: SetupProbeStatus, httpStatus: number | undefined): number {
  if (status === 'ok') return 3;
  if (status === 'fail') return 0;
  return httpStatus === 404 ? 1 : 2;
}

const setRow = (protocol: ProtocolKind, row: ProbeRow) =>
  change({ probe: { ...getForm().probe, [protocol]: row } });
