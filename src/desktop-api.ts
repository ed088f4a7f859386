// How pages reach the main process. Outside the desktop there is no such object, and any member may
// be missing, so ask with `desktopAPI()?.member?.(…)`.
import type { DesktopApi } from '../contracts/ipc/desktop-api.ts';

/** The narrow channel of the agent's transport. */
export interface AgentIpc {
  send(channel: string, payload: unknown): void;
  on(channel: string, listener: (event: undefined, payload: unknown) => void): void;
  off(channel: string, listener: (event: undefined, payload: unknown) => void): void;
}

interface DesktopGlobals {
  desktopAPI?: DesktopApi;
  __kivostrellAgentIpc?: AgentIpc;
  __KIVOSTRELL_INSTANCE__?: string | null;
}

const globals = globalThis as DesktopGlobals;

export const desktopAPI = (): DesktopApi | undefined => globals.desktopAPI;
export const agentIpc = (): AgentIpc | undefined => globals.__kivostrellAgentIpc;
export const instanceId = (): string | null => globals.__KIVOSTRELL_INSTANCE__ ?? null;
