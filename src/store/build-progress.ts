// The progress of the one app that is being built or changed. No app can be built from the shell
// yet, so there is never a session; the actions exist so that callers can report progress.
import { create } from 'zustand';

export type BuildPhase =
  | 'idle'
  | 'exploring'
  | 'planning'
  | 'coding'
  | 'validating'
  | 'fixing'
  | 'verifying'
  | 'paused'
  | 'awaiting_input'
  | 'packaging'
  | 'installing'
  | 'done'
  | 'error';

export interface BuildSession {
  appId: string;
  appName: string;
  op: 'create' | 'update';
  phase: BuildPhase;
  /** The chat that the build belongs to. */
  agentId?: string;
  progressPct: number;
}

type Provider = 'kivoagent';

interface BuildProgressState {
  sessions: Record<Provider, BuildSession | null>;
  startSession(
    provider: Provider,
    appId: string,
    appName: string,
    op: BuildSession['op'],
    agentId?: string,
  ): void;
  updatePhase(
    provider: Provider,
    newPhase: BuildPhase,
    enginePct?: number | null,
    agentId?: string,
  ): void;
  addToolActivity(provider: Provider, toolName: string, detail?: string): void;
  setPaused(provider: Provider): void;
  setAwaitingInput(provider: Provider): void;
  setError(provider: Provider, appId: string, message?: string, agentId?: string): void;
  clearSession(provider?: Provider): void;
}

export const useBuildProgress = create<BuildProgressState>()(() => ({
  sessions: { kivoagent: null },
  startSession() {},
  updatePhase() {},
  addToolActivity() {},
  setPaused() {},
  setAwaitingInput() {},
  setError() {},
  clearSession() {},
}));
