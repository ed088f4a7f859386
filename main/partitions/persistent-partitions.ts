// Browser-style apps run in named partitions whose cookies and storage survive restarts and the
// app's removal. Apps and tabs that name the same id share one partition.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { messageOf } from '../../contracts/message-of.ts';
import { handleAppContentRequest } from '../app-content/app-content.ts';
import { APP_CONTENT_SCHEMES } from '../app-content/schemes.ts';
import { getDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';

const VALID_PARTITION_ID = /^[A-Za-z0-9._-]{3,64}$/;
const PERSISTENT_PREFIX = 'persist:browser-';
const tag = '[persistent-partition-factory]';

interface PersistentPartition {
  readonly partitionString: string;
  /** Refuses every permission and download until somebody installs a handler. */
  readonly session: Session;
  /** Reserved for code that preserves the partition's data; the data itself is in the profile. */
  readonly intendedStoragePath: string;
  readonly storagePathFailed: boolean;
}

const partitions = new Map<string, PersistentPartition>();

function isValidPartitionId(value: unknown): value is string {
  return typeof value === 'string' && VALID_PARTITION_ID.test(value);
}

export function buildPartitionString(partitionId: string): string {
  if (!isValidPartitionId(partitionId)) {
    throw new Error(
      `${tag} invalid partitionId "${partitionId}" — must match ${VALID_PARTITION_ID}`,
    );
  }
  return PERSISTENT_PREFIX + partitionId;
}

export function extractPartitionId(partitionString: string): string | null {
  const id = partitionString.slice(PERSISTENT_PREFIX.length);
  return partitionString.startsWith(PERSISTENT_PREFIX) && isValidPartitionId(id) ? id : null;
}

/** Returns the same partition for the same id. */
export function createPersistentPartition(partitionId: string): PersistentPartition {
  const partitionString = buildPartitionString(partitionId);
  const known = partitions.get(partitionString);
  if (known) return known;

  const intendedStoragePath = join(getUserDataDir(), 'persistent-browser-partitions', partitionId);
  const storagePathFailed = !reserveFolder(intendedStoragePath);
  const session = getDesktop().session(partitionString);
  // Sessions don't inherit scheme handlers.
  for (const { name } of APP_CONTENT_SCHEMES) session.handleScheme(name, serveToAppsOnly);
  const partition = { partitionString, session, intendedStoragePath, storagePathFailed };
  partitions.set(partitionString, partition);
  return partition;
}

/** Web sites share the partition with the app's own page, but must not read any app's files. */
function serveToAppsOnly(request: Request): Response | Promise<Response> {
  const isFromWeb = request.headers.get('sec-fetch-site') === 'cross-site';
  return isFromWeb ? new Response(null, { status: 403 }) : handleAppContentRequest(request);
}

function reserveFolder(path: string): boolean {
  try {
    mkdirSync(path, { recursive: true });
    return true;
  } catch (error) {
    console.error(
      `${tag} CRITICAL: mkdir failed for ${path}. The partition uses its default location; code that preserves its data must look in both places. ${messageOf(error)}`,
    );
    return false;
  }
}
