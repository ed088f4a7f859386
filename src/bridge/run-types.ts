import type { DesktopLLMContentBlock, KivoAgentOp } from '../../contracts/engine/vocabulary.ts';

export type RunSource = 'chat' | 'feedback' | 'probe' | 'diagnostic' | 'system';

export interface RunRequest {
  message: string | DesktopLLMContentBlock[];
  appId: string;
  op?: KivoAgentOp;
  /** The chat that gets the run's messages. */
  agentId?: string;
  source?: RunSource;
  runContext?: unknown;
  /** Answers to a paused run go ahead while it waits. */
  allowWhilePaused?: boolean;
}

export interface PendingRun {
  runId: string;
  message: RunRequest['message'];
  appId: string;
  op: KivoAgentOp;
  agentId: string;
  source: RunSource;
  runContext?: unknown;
}

/** Runs that build an app; the build's own progress watches over them. */
export const isBuildRun = ({ op }: Pick<PendingRun, 'op'>) => op === 'create' || op === 'update';

export const newRunId = () =>
  `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
