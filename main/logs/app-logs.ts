// Per-app event logs. They are written only while `LIFECYCLE_LOG_WRITER` is on, and a failed write
// never throws to the caller.
import { getFlags } from '../core/flags.ts';
import { appendJsonlEvent, type JsonlEvent, type LogFile } from './envelope.ts';
import type { AppSeqAllocator } from './sequence.ts';

export function appendAppEvent(allocator: AppSeqAllocator, log: LogFile, event: JsonlEvent): void {
  if (!getFlags().LIFECYCLE_LOG_WRITER) return;
  try {
    appendJsonlEvent(allocator, log, event);
  } catch (error) {
    const { app_id, event_type } = event;
    const reason = (error as Error).message;
    console.warn(`[${log}-log] append failed for ${app_id}/${event_type}:`, reason);
  }
}
