// The shell's way to the probe that the agent engine uses.
import type { ProbeRequest, ProbeResult } from '../probe/provider.ts';
import { call } from './rows.ts';

export interface AppProbeCalls {
  /** Rejects when the probe fails. */
  'app-probe:run': (appId: string, request: ProbeRequest) => ProbeResult;
}

declare module './index.ts' {
  interface Calls extends AppProbeCalls {}
}

export const appProbeApi = { appProbeRun: call('app-probe:run') };
