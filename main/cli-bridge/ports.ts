import type { DebugRecord } from '../../contracts/cli-bridge/messages.ts';
import { definePorts } from '../core/ports.ts';

/** Validates its own options, and reports its refusals in the record. */
export type DebugRunner = (
  appId: string,
  options: Record<string, unknown>,
  context: { caller: 'http'; leaseId: string | undefined },
) => Promise<DebugRecord>;

export const cliBridgePorts = definePorts<{
  /** A debug route without its runner answers 501. */
  runDebugCheck?: DebugRunner;
  runDebugInspect?: DebugRunner;
  /** The host processes that an app has started, for the runtime snapshot. */
  listProcesses(appId: string): { streams: object[]; daemons: object[] };
}>({ listProcesses: () => ({ streams: [], daemons: [] }) });
