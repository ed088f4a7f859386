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
  /** What the agent has done, oldest first. */
  scrollLog?: { text: string }[];
  lastActivityAt: number;
}

const PLACEHOLDER_IDLE_LIMIT_MS = 300_000;

/** Every session blocks, except a placeholder that has gone quiet. */
export const isBuildSessionBlockingNewTask = (session: BuildSession, now: number): boolean =>
  !session.appId.startsWith('run-') || now - session.lastActivityAt <= PLACEHOLDER_IDLE_LIMIT_MS;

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
  setInstalling(provider: Provider, appId: string, agentId?: string): void;
  setDone(provider: Provider, appId: string, agentId?: string): void;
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
  setInstalling() {},
  setDone() {},
  setError() {},
  clearSession() {},
}));
