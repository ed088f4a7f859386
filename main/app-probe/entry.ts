import type { EngineOptions } from '@kivostrell/kivoagent';
import type { ProbeRequest } from '../../contracts/probe/provider.ts';
import { handleOrReject } from '../ipc/registry.ts';

const probeApp = async (appId: string, request: ProbeRequest) =>
  (await import('./probe-app.ts')).probeApp(appId, request);

export function start(): void {
  handleOrReject('app-probe:run', probeApp);
}

export function createAppProbeProvider(): Pick<EngineOptions, 'appProbeProvider'> {
  return { appProbeProvider: { version: 1, capabilities: [], probeApp } };
}
