// The in-memory partition of each temporary host. Nothing else opens one, so it ends with its host.
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../core/desktop.ts';
import { isInternalAddress } from './sandbox-policy.ts';
import { resolveByViewId } from './target-registry.ts';

interface EphemeralPartition {
  readonly partitionId: string;
  readonly __session: Session;
}

const EPHEMERAL_PREFIX = 'ephemeral:';

const partitions = new Map<string, EphemeralPartition>();
/** For the next hosts, because the browser keeps the memory of every session until it ends. */
const clearedSessions: Session[] = [];

export function derivePartitionId(sessionId: string): string {
  if (typeof sessionId !== 'string' || sessionId === '') {
    throw new Error('[partition-factory] sessionId must be a non-empty string');
  }
  // The id also names the folder that the teardown deletes.
  if (!/^[A-Za-z0-9._-]+$/.test(sessionId) || /^\.+$/.test(sessionId)) {
    throw new Error(
      `[partition-factory] invalid sessionId "${sessionId}" — must match /^[A-Za-z0-9._-]+$/`,
    );
  }
  return EPHEMERAL_PREFIX + sessionId;
}

export const extractSessionId = (partitionId: string): string | null =>
  partitionId.startsWith(EPHEMERAL_PREFIX) ? partitionId.slice(EPHEMERAL_PREFIX.length) : null;

/** Until a policy is applied, the partition refuses every permission and outside request. */
export function createEphemeralPartition(sessionId: string): EphemeralPartition {
  const partitionId = derivePartitionId(sessionId);
  const existing = partitions.get(partitionId);
  if (existing) return existing;

  const session = clearedSessions.pop() ?? getDesktop().session(partitionId);
  session.handlePermissions(({ permission }) => {
    console.warn(`[${partitionId}] permission "${permission}" requested — default deny`);
    return false;
  });
  session.filterRequests(({ method, url }) => {
    if (isInternalAddress(url)) return true;
    console.warn(`[${partitionId}] blocked request: ${method} ${url}`);
    return false;
  });
  const partition = Object.freeze({ partitionId, __session: session });
  partitions.set(partitionId, partition);
  return partition;
}

export const lookupEphemeralPartition = (partitionId: string): EphemeralPartition | null =>
  partitions.get(partitionId) ?? null;

/** The teardown clears the data first. `isCleared`: nothing is left of the host, nor at work in it. */
export function unregisterEphemeralPartition(partitionId: string, isCleared: boolean): void {
  const partition = partitions.get(partitionId);
  if (partition && isCleared) clearedSessions.push(partition.__session);
  partitions.delete(partitionId);
}

export const listEphemeralPartitions = () => [...partitions.keys()];

/** The session in which a temporary app id must load. Undefined for any other app. */
export function findStagingSession(appId: string): Session | undefined {
  const target = resolveByViewId(appId, { includeHidden: true });
  if (!target) return undefined;
  const partition = lookupEphemeralPartition(target.context.partitionId);
  if (target.hidden || !partition) throw new Error(`LOAD_CANCELLED: ${appId} is being torn down`);
  return partition.__session;
}
