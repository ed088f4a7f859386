// The envelope format shared by every line of an app's logs.
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { appendLine } from '@kivostrell/node-kit/json-lines';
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
interface EnvelopeBase {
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
