import type { EngineOptions } from '@kivostrell/kivoagent';
import type { ProbeRequest } from '../../contracts/probe/provider.ts';
import { lazy } from '../core/lazy.ts';
import { handleOrReject } from '../ipc/registry.ts';

const probes = lazy(() => import('./probe-app.ts'));
const probeApp = async (appId: string, request: ProbeRequest, run?: object) =>
  (await probes.load()).probeApp(appId, request, run);

export function start(): void {
  handleOrReject('app-probe:run', (appId, request) => probeApp(appId, request));
}

export function createAppProbeProvider(): Pick<EngineOptions, 'appProbeProvider'> {
  const runEnded = (run: object) => probes.current?.closeProbedCopies(run);
  return { appProbeProvider: { version: 1, capabilities: [], probeApp, runEnded } };
}
