// One handler per row of the route table.
import { join } from 'node:path';
import {
  API_VERSION,
  type BridgeCalls,
  type BridgeRouteName,
} from '../../contracts/cli-bridge/routes.ts';
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import { isPreinstallProbeAppId } from '../app-home/app-paths.ts';
import { originalIdOf } from '../app-home/trial-copies.ts';
import { getAppVersion } from '../core/app-version.ts';
import { runtimeInstancePayload } from '../core/developer-instance.ts';
import { getUserDataDir } from '../core/paths.ts';
import { describeApp, resolveInstalledId } from './app-info.ts';
import { installApp, promoteApp, updateApp } from './app-writes.ts';
import { probePage, runDebug } from './debug-routes.ts';
import { type BridgeRequest, invalid, optionalNumber } from './http.ts';
import { serveJourneys } from './journeys.ts';
import { acquireLease, listLeases, releaseLease, renewLease } from './lease-routes.ts';
import { addSseConnection } from './log-stream.ts';
import { serveLogs } from './logs.ts';
import { servePublicTools } from './mcp-route.ts';
import { readAppMemorySnapshot } from './memory.ts';
import { serveInteraction } from './page/interaction.ts';
import { serveSelfTest } from './page/self-test.ts';
import { serveSnapshot } from './page/snapshot.ts';
import { cliBridgePorts } from './ports.ts';
import { closeTrial, noteTrialUse, openTrial } from './trial-routes.ts';
import { mountSandbox, runInSandbox, teardownSandbox } from './workspace-sandbox.ts';

export { closeAllSseConnections } from './log-stream.ts';

type Output<Route extends BridgeRouteName> = Route extends 'logStream'
  ? undefined
  : BridgeCalls[Route]['output'];

const handlers: {
  [Route in BridgeRouteName]: (request: BridgeRequest) => Output<Route> | Promise<Output<Route>>;
} = {
  health: () => ({
    ok: true,
    pid: process.pid,
    apiVersion: API_VERSION,
    desktopVersion: getAppVersion(),
    ...runtimeInstancePayload(getUserDataDir()),
  }),
  appInfo: ({ appId, input }) =>
    describeApp(appId, input.installMode === 'main' ? 'main' : 'branch'),
  install: installApp,
  update: updateApp,
  promote: promoteApp,
  logs: serveLogs,
  logStream: ({ appId, response }) => void addSseConnection(appId, response),
  memory: async ({ appId, input }) => {
    const folder = join(resolveServedFolder(appId), 'memory');
    return { ok: true, ...(await readAppMemorySnapshot(folder, optionalNumber(input.maxFiles))) };
  },
  runtimeSnapshot: serveSnapshot,
  interact: serveInteraction,
  probe: probePage,
  selfTest: serveSelfTest,
  journeys: serveJourneys,
  debugCheck: (request) => runDebug(cliBridgePorts.runDebugCheck, request),
  debugInspect: (request) => runDebug(cliBridgePorts.runDebugInspect, request),
  mcp: servePublicTools,
  listLeases,
  acquireLease,
  renewLease,
  releaseLease,
  mountSandbox,
  teardownSandbox: ({ appId }) => teardownSandbox(appId),
  openTrial,
  closeTrial,
};

/** With the id of a trial, these answer for its app. */
const routesOfOriginal: BridgeRouteName[] = ['appInfo', 'logs', 'logStream', 'memory'];
const routesOfTrial: BridgeRouteName[] = [
  'runtimeSnapshot',
  'interact',
  'probe',
  'selfTest',
  'debugCheck',
  'debugInspect',
  'closeTrial',
];

export function handleRoute(route: BridgeRouteName, request: BridgeRequest): unknown {
  const appId = request.appId && resolveInstalledId(request.appId);
  if (isTrialCopyId(appId)) return handleTrialRoute(route, { ...request, appId });
  const handle = () => handlers[route]({ ...request, appId });
  const usesSandbox = route !== 'teardownSandbox' && isPreinstallProbeAppId(appId);
  return usesSandbox ? runInSandbox(appId, handle) : handle();
}

function handleTrialRoute(route: BridgeRouteName, request: BridgeRequest): unknown {
  if (route !== 'closeTrial') noteTrialUse(request.appId);
  if (routesOfTrial.includes(route)) return handlers[route](request);
  if (!routesOfOriginal.includes(route)) throw invalid(`a trial has no route ${route}`);
  return handlers[route]({ ...request, appId: originalIdOf(request.appId) });
}
