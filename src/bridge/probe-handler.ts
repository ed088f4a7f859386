// Runs the probe requests that arrive as markers. Interactions and storage go to the main process's
// probe, which runs them in a copy of the app.
import { parseProbeRequestMarker } from '../../contracts/markers/probe-markers.ts';
import { messageOf } from '../../contracts/message-of.ts';
import {
  PROBE_PROTOCOL_VERSION,
  type ProbeAction,
  type ProbePayload,
  type ProbeProtocolRequest,
  type ProbeProtocolResult,
  summarizeProbeResult,
  validateProbeInteractionSteps,
  validateProbeQuerySelectors,
  validateProbeRequest,
} from '../../contracts/probe/protocol.ts';
import { MAX_FEATURES_PER_BATCH, type ProbeResult } from '../../contracts/probe/provider.ts';
import { isText, ownValue } from '../../contracts/records.ts';
import { desktopAPI } from '../desktop-api.ts';
import { queryElements } from '../page-scripts/query-elements.ts';
import { appIdOf } from '../store/apps/app-entry.ts';
import { useAppStore } from '../store/apps/app-store.ts';
import { findInstalledApp } from './delivery/build-tracking.ts';

const LAUNCH_TIMEOUT_MS = 10_000;

type Handler = (appId: string, payload: ProbePayload) => Promise<ProbePayload>;

const handlers: Record<ProbeAction, Handler> = {
  'inspect:runtime': async () => ({
    locale: document.documentElement.lang,
    platform: navigator.platform,
    isOnline: navigator.onLine,
    installedApps: useAppStore.getState().apps.map(appIdOf),
  }),
  'inspect:app': async (appId) => ({ installed: findInstalledApp(appId) !== undefined }),
  'probe:launch': handleProbeLaunch,
  'probe:script': handleProbeScript,
  'probe:storage': async (appId) => ({ ...(await runInMain(appId, { action: 'storage' })) }),
  'probe:query': handleProbeQuery,
  'probe:interaction': handleProbeInteraction,
  'probe:interaction-batch': handleProbeInteractionBatch,
  'probe:network': async (appId) => ({
    entries: (await desktopAPI()?.appViewNetworkLog?.(appId)) ?? [],
  }),
  'probe:screenshot': handleProbeScreenshot,
};

/** Returns the report for the agent, or undefined for a marker that isn't valid. Never throws. */
export async function handleProbeMarker(
  text: string,
  mayProbe: (appId: string) => boolean,
): Promise<string | undefined> {
  const marker = parseProbeRequestMarker(text);
  if (!marker || !mayProbe(marker.appId)) return undefined;
  const request = { ...marker, version: PROBE_PROTOCOL_VERSION, action: `probe:${marker.action}` };
  return summarizeProbeResult(await handleProbeRequest(request));
}

async function handleProbeRequest(request: ProbeProtocolRequest): Promise<ProbeProtocolResult> {
  const { action, requestId, appId } = request;
  const startedAt = Date.now();
  const outcome = await executeAction(request).then(
    (payload) => ({ success: true, payload }),
    (error) => ({ success: false, error: messageOf(error), payload: {} }),
  );
  return { action, requestId, appId, durationMs: Date.now() - startedAt, ...outcome };
}

async function executeAction(request: ProbeProtocolRequest): Promise<ProbePayload> {
  const handler = ownValue<Handler>(handlers, request.action);
  if (!handler) throw new Error(`Unknown probe action: ${request.action}`);
  const verdict = validateProbeRequest(request);
  if (!verdict.valid) throw new Error(verdict.error);
  return handler(request.appId ?? '', request.payload ?? {});
}

async function handleProbeQuery(appId: string, { selectors }: ProbePayload) {
  requireGiven({ appId, selectors });
  const verdict = validateProbeQuerySelectors(selectors);
  if (!verdict.valid) throw new Error(`Selector validation failed: ${verdict.error}`);
  const script = `(${queryElements})(${JSON.stringify(selectors)})`;
  const results = (await desktopAPI()?.appViewEval?.(appId, script)) ?? [];
  return { results: results as ReturnType<typeof queryElements> };
}

async function handleProbeInteraction(appId: string, { steps, ...options }: ProbePayload) {
  requireGiven({ appId, steps });
  const verdict = validateProbeInteractionSteps(steps);
  if (!verdict.valid) throw new Error(`Interaction validation failed: ${verdict.error}`);
  const features = [{ name: 'interaction', steps }];
  const [feature] = (await handleProbeInteractionBatch(appId, { ...options, features })).results;
  return {
    results: feature?.steps ?? [],
    ...(feature?.snapshot && { snapshot: feature.snapshot }),
  };
}

async function handleProbeInteractionBatch(appId: string, payload: ProbePayload) {
  const { features } = payload;
  if (!Array.isArray(features) || features.length === 0) throw new Error('features is required');
  if (features.length > MAX_FEATURES_PER_BATCH)
    throw new Error(`Max ${MAX_FEATURES_PER_BATCH} features per batch`);
  for (const [index, feature] of features.entries()) {
    if (!isText(feature?.name)) throw new Error(`Feature ${index}: name required`);
    const verdict = validateProbeInteractionSteps(feature.steps);
    if (!verdict.valid) throw new Error(`Feature "${feature.name}": ${verdict.error}`);
  }
  const batch = await runInMain(appId, {
    ...payload,
    action: 'interaction-batch',
    snapshotEachFeature: true,
  });
  const results = batch.features.map(({ name, steps, snapshot }) => {
    const errors = snapshot?.errors
      ?.filter(({ level }) => level === 'error')
      .map(({ message }) => message);
    return { name, steps, ...(snapshot && { snapshot: { ...snapshot, errors } }) };
  });
  return { results };
}

async function handleProbeLaunch(appId: string) {
  const { errors = [], ...launch } =
    (await desktopAPI()?.appViewLaunchProbe?.(appId, LAUNCH_TIMEOUT_MS)) ?? {};
  return { ...launch, consoleErrors: errors };
}

async function handleProbeScript(appId: string, { script }: ProbePayload) {
  try {
    const options = { isOffline: true };
    const result = await desktopAPI()?.appViewEval?.(appId, String(script), options);
    return { timedOut: false, result };
  } catch (error) {
    if (messageOf(error).includes('app-view eval')) return { timedOut: true };
    throw error;
  }
}

async function handleProbeScreenshot(appId: string, { maxWidth, maxHeight }: ProbePayload) {
  const limits = { maxWidth: Number(maxWidth ?? 1280), maxHeight: Number(maxHeight ?? 960) };
  const screenshot = await desktopAPI()?.appViewScreenshot?.(appId, limits);
  if (!screenshot) throw new Error('App view not found');
  return { ...screenshot, format: 'jpeg' };
}

async function runInMain<Action extends ProbeResult['action']>(
  appId: string,
  request: { action: Action } & ProbePayload,
) {
  const result = await desktopAPI()?.appProbeRun?.(appId, request);
  if (!result) throw new Error('Probes need the desktop');
  return result as Extract<ProbeResult, { action: Action }>;
}

function requireGiven(values: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(values)) {
    if (!value) throw new Error(`${name} is required`);
  }
}
