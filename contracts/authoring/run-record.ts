// What the authoring server remembers of a run, beyond its own life.
export const RUN_STATUSES = [
  'starting',
  'recovering',
  'running',
  'agent_running',
  'waiting_plan_approval',
  'completed',
  'failed_recoverable',
  'failed_terminal',
  'aborted',
  'expired',
  'stuck',
] as const;

type RunStatus = (typeof RUN_STATUSES)[number];
export type RuntimeMode = 'cli' | 'sdk';

export const TERMINAL_STATUSES: ReadonlySet<RunStatus | undefined> = new Set([
  'completed',
  'failed_terminal',
  'aborted',
  'expired',
  'stuck',
] as const);

export interface AuthoringRunRecord {
  schemaVersion: number;
  createdAt: string;
  updatedAt: string;
  runId: string;
  status?: RunStatus;
  lastSseSeq?: number;
  lastEvent?: string;
  planId?: string | null;
  terminalReason?: string | null;
  recoverableReason?: string;
  providerProcessLive?: boolean;
  providerSessionId?: string;
  op?: 'create' | 'update';
  runtimeMode?: RuntimeMode;
  appId?: string;
  draftAppId?: string;
  /** The installed app that the run updates. */
  targetAppId?: string;
  workspaceDir?: string;
  cwd?: string;
  configHash?: string;
  /** Tells a repeated request from another one with the same run id. */
  requestHash?: string;
  workspaceGeneration?: string;
  branchBaseAt?: string;
  evidenceRef?: string;
  /** The paths of the files and folders that the run was given. */
  references?: string[];
  /** Those of earlier requests, which have been delivered. */
  earlierReferences?: string[];
}

const terminalEvents = ['done', 'cli_done', 'error', 'aborted'];

/** Whether the run came to an end of its own. Any other run without a live stream was interrupted. */
export function isTerminalRun({ status, lastEvent = '' }: AuthoringRunRecord): boolean {
  return (
    status === 'waiting_plan_approval' ||
    TERMINAL_STATUSES.has(status) ||
    terminalEvents.includes(lastEvent)
  );
}
