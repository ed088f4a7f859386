// The logs of what happens to an app. They are written only while `LIFECYCLE_LOG_WRITER` is on, and
// a line that cannot be written never troubles whoever reported it.
import type { FeedbackEvent, LifecycleEvent, ViolationEntry } from '../../contracts/log-events.ts';
import { getFlags } from '../core/flags.ts';
import { appendJsonlEvent } from './envelope.ts';
import type { AppSeqAllocator } from './sequence.ts';

export function appendLifecycleEvent(
  allocator: AppSeqAllocator,
  appId: string,
  appRev: number,
  { event_type, ...payload }: LifecycleEvent,
  source: 'main' | 'renderer' = 'main',
): void {
  whileOn(`[lifecycle-log] append failed for ${appId}/${event_type}:`, () =>
    appendJsonlEvent(allocator, 'lifecycle', {
      app_id: appId,
      app_rev: appRev,
      source,
      event_type,
      payload,
    }),
  );
}

export function appendFeedbackEvent(
  allocator: AppSeqAllocator,
  appId: string,
  appRev: number,
  { event_type, ...payload }: FeedbackEvent,
  source: 'main' | 'renderer' | 'agent' = 'renderer',
): void {
  whileOn(`[feedback-log] append failed for ${appId}/${event_type}:`, () =>
    appendJsonlEvent(allocator, 'feedback', {
      app_id: appId,
      app_rev: appRev,
      source,
      event_type,
      payload,
    }),
  );
}

/** One line for each finished scan; an empty list is the record that the app passed. */
export function appendViolationsScan(
  allocator: AppSeqAllocator,
  appId: string,
  appRev: number,
  contentHash: string,
  violations: ViolationEntry[],
  source: 'main' | 'renderer' = 'renderer',
): void {
  whileOn(`[violations-log] append failed for ${appId}:`, () =>
    appendJsonlEvent(allocator, 'violations', {
      app_id: appId,
      app_rev: appRev,
      source,
      event_type: 'scan_complete',
      payload: { contentHash, violations },
    }),
  );
}

export function whileOn(failureText: string, append: () => void): void {
  if (!getFlags().LIFECYCLE_LOG_WRITER) return;
  try {
    append();
  } catch (error) {
    console.warn(failureText, (error as Error).message);
  }
}
