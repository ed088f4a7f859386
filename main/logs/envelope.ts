// The envelope format shared by every line of an app's logs.
import { randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  writeFileSync,
} from 'node:fs';
import {
  type AppLogName,
  getAppContainerDir,
  resolveAppDir,
  resolveAppLogPath,
} from '../app-home/app-paths.ts';
import type { AppSeqAllocator } from './sequence.ts';

export type LogFile = AppLogName;

export type LogSource = 'main' | 'renderer' | 'agent' | 'logger' | 'broker';

/** Writers may add fields, never rename or drop one. Readers order an app's events by `seq`. */
export interface EnvelopeBase {
  schema_version: 1;
  seq: number;
  event_id: string;
  ts: string;
  app_id: string;
  /** The revision that the writer knew; it may lag behind. */
  app_rev: number;
  source: LogSource;
  event_type: string;
}

export interface JsonlEvent {
  /** As returned by `sanitizeAppId`. */
  app_id: string;
  app_rev: number;
  source: LogSource;
  event_type: string;
  payload: object;
}

/** Avoids a file system check for every event in a flood of errors. */
const knownContainers = new Set<string>();

/** Throws if the line could not be written; its sequence number is then skipped. */
export function appendJsonlEvent(
  allocator: AppSeqAllocator,
  logFile: LogFile,
  { app_id, app_rev, source, event_type, payload }: JsonlEvent,
): EnvelopeBase & Record<string, unknown> {
  const event = {
    schema_version: 1 as const,
    seq: allocator.nextSeq(app_id),
    event_id: randomUUID(),
    ts: new Date().toISOString(),
    app_id,
    app_rev,
    source,
    event_type,
    ...payload,
  };
  const line = JSON.stringify(event);
  ensureContainer(app_id);
  appendLine(resolveAppLogPath(app_id, logFile), line);
  return event;
}

function ensureContainer(appId: string): void {
  const containerDir = getAppContainerDir(appId);
  if (knownContainers.has(containerDir)) return;
  // A container that exists may be in the middle of a merge: its copies are left alone.
  if (!existsSync(containerDir)) mkdirSync(resolveAppDir(appId), { recursive: true });
  knownContainers.add(containerDir);
}

/** Appends a line, first terminating any partial line left by a crash or a full disk. */
export function appendLine(path: string, line: string): void {
  const file = openSync(path, 'a+');
  try {
    writeFileSync(file, endsInsideLine(file) ? `\n${line}\n` : `${line}\n`);
  } finally {
    closeSync(file);
  }
}

function endsInsideLine(file: number): boolean {
  const { size } = fstatSync(file);
  const lastByte = new Uint8Array(1);
  return size > 0 && readSync(file, lastByte, 0, 1, size - 1) === 1 && lastByte[0] !== 0x0a;
}
