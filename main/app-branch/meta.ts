// The `meta.json` of an app's container. Its marker records the progress of a merge or discard, so
// that the next start can finish an operation interrupted by a crash.
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { isRecord, ownValue } from '../../contracts/records.ts';
import { META_FILENAME } from '../app-home/app-paths.ts';
import { readTextIfThere } from '../core/read-text.ts';

export const META_SCHEMA_VERSION = 1;

/** Unknown keys survive every rewrite except `initMeta`. */
export interface AppMeta {
  schemaVersion: typeof META_SCHEMA_VERSION;
  hasMain: boolean;
  branchCreatedAt: string;
  /** When and from what the branch copy was last forked. */
  branchBaseAt?: string;
  branchBaseHash?: string;
  mainHash?: string;
  branchReforkedAt?: string;
  in_progress_op?: InProgressOp;
  [key: string]: unknown;
}

/** `ts` is the operation's start, the same in all its steps. */
export type InProgressOp =
  | { type: 'merge'; step: 1 | 2 | 3; ts: string; oldMainTrashName?: string }
  | { type: 'discard'; step: 1 | 2; ts: string; oldBranchTrashName?: string };

/** Makes a folder's new entries durable. */
export type FsyncParentFn = (folder: string) => Promise<void>;

interface MetaWriteOptions {
  fsyncParent?: FsyncParentFn;
}

const lastSteps: Record<string, number> = { merge: 3, discard: 2 };

/** The valid record, or undefined when it is missing, unreadable, broken or of another version. */
export async function readMeta(appPath: string): Promise<AppMeta | undefined> {
  try {
    return await loadMeta(appPath);
  } catch (error) {
    console.warn(`[app-branch] cannot read the app record of ${appPath}:`, error);
    return undefined;
  }
}

/** Like `readMeta`, but throws on I/O errors, so that intact metadata is never treated as lost. */
export async function loadMeta(appPath: string): Promise<AppMeta | undefined> {
  const path = join(appPath, META_FILENAME);
  const text = await readTextIfThere(path);
  if (text === undefined) return undefined;
  const meta = parseMeta(text);
  if (!meta) console.warn(`[app-branch] not a valid app record: ${path}`);
  return meta;
}

function parseMeta(text: string): AppMeta | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isAppMeta(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export async function writeMeta(
  appPath: string,
  meta: AppMeta,
  options: MetaWriteOptions = {},
): Promise<void> {
  await atomicWrite(join(appPath, META_FILENAME), JSON.stringify(meta, null, 2));
  await options.fsyncParent?.(appPath);
}

/** Writes fresh metadata, replacing any existing file. */
export async function initMeta(appPath: string, options?: MetaWriteOptions): Promise<AppMeta> {
  const meta: AppMeta = {
    schemaVersion: META_SCHEMA_VERSION,
    hasMain: false,
    branchCreatedAt: new Date().toISOString(),
  };
  await writeMeta(appPath, meta, options);
  return meta;
}

/** Loads the metadata, initializing it if it is missing or corrupt. */
export async function loadOrInitMeta(
  appPath: string,
  options?: MetaWriteOptions,
): Promise<AppMeta> {
  return (await loadMeta(appPath)) ?? (await initMeta(appPath, options));
}

export async function setInProgressOp(
  appPath: string,
  op: InProgressOp,
  options?: MetaWriteOptions,
): Promise<void> {
  await writeMeta(appPath, { ...(await requireMeta(appPath)), in_progress_op: op }, options);
}

export async function clearInProgressOp(
  appPath: string,
  options?: MetaWriteOptions,
): Promise<void> {
  const { in_progress_op: _, ...meta } = await requireMeta(appPath);
  await writeMeta(appPath, meta as AppMeta, options);
}

async function requireMeta(appPath: string): Promise<AppMeta> {
  const meta = await readMeta(appPath);
  if (!meta) throw new Error(`META_INVALID: ${join(appPath, META_FILENAME)} is missing or corrupt`);
  return meta;
}

function isAppMeta(value: unknown): value is AppMeta {
  if (!isRecord(value)) return false;
  const op = value.in_progress_op;
  return (
    typeof value.hasMain === 'boolean' &&
    typeof value.branchCreatedAt === 'string' &&
    value.schemaVersion === META_SCHEMA_VERSION &&
    (op === undefined || isInProgressOp(op))
  );
}

function isInProgressOp(value: unknown): boolean {
  if (!isRecord(value) || typeof value.type !== 'string' || typeof value.ts !== 'string') {
    return false;
  }
  const lastStep = ownValue(lastSteps, value.type) ?? 0;
  return Number.isInteger(value.step) && Number(value.step) >= 1 && Number(value.step) <= lastStep;
}
