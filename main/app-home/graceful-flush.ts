// Stops an app's agent before the app's copies are moved, and saves the reply it was writing.
import { setTimeout as sleep } from 'node:timers/promises';
import { escapeHtml } from '../../contracts/escape-html.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

export interface GracefulFlushDeps {
  abortWorker(appId: string): Promise<unknown>;
  isWorkerIdle(appId: string): Promise<boolean>;
  /** The reply so far. */
  getPartialMessage?(appId: string): Promise<string | null | undefined>;
  notifyUiPartialMessage?(appId: string, text: string): Promise<unknown>;
}

interface GracefulFlushOptions {
  minWaitMs: number;
  maxWaitMs: number;
  pollIntervalMs: number;
  onEvent?: (event: GracefulFlushEvent) => void;
}

interface GracefulFlushEvent {
  type:
    | 'abort_sent'
    | 'abort_failed'
    | 'waiting_idle'
    | 'partial_capture_failed'
    | 'notify_failed'
    | 'done';
}

interface GracefulFlushResult {
  idleReached: boolean;
  elapsedMs: number;
  partialCaptured: boolean;
}

/** The prefix by which chat readers recognise a saved partial reply. */
export const INTERRUPTED_BY_MERGE_MARKER = '<!--KIVO_INTERRUPTED_BY_MERGE-->';

/** Never throws: errors are reported as events and the flush continues. */
export async function runGracefulFlush(
  appId: string,
  deps: GracefulFlushDeps,
  options: GracefulFlushOptions,
): Promise<GracefulFlushResult> {
  const start = performance.now();
  const report = (type: GracefulFlushEvent['type']) => options.onEvent?.({ type });
  await deps.abortWorker(appId).then(
    () => report('abort_sent'),
    () => report('abort_failed'),
  );
  report('waiting_idle');
  const idleReached = await waitUntilIdle(appId, deps, options, start);
  const partialCaptured = await savePartialMessage(appId, deps, report);
  report('done');
  return { idleReached, elapsedMs: performance.now() - start, partialCaptured };
}

async function waitUntilIdle(
  appId: string,
  deps: GracefulFlushDeps,
  { minWaitMs, maxWaitMs, pollIntervalMs }: GracefulFlushOptions,
  start: number,
): Promise<boolean> {
  for (;;) {
    const elapsedMs = performance.now() - start;
    const isIdle = await deps.isWorkerIdle(appId).catch(() => false);
    if (isIdle && elapsedMs >= minWaitMs) return true;
    if (elapsedMs >= maxWaitMs) return false;
    await sleep(Math.min(pollIntervalMs, maxWaitMs - elapsedMs));
  }
}

async function savePartialMessage(
  appId: string,
  deps: GracefulFlushDeps,
  report: (type: 'partial_capture_failed' | 'notify_failed') => void,
): Promise<boolean> {
  let text: string | null | undefined;
  try {
    text = await deps.getPartialMessage?.(appId);
  } catch {
    report('partial_capture_failed');
  }
  if (!text) return false;
  try {
    await deps.notifyUiPartialMessage?.(appId, text);
  } catch {
    report('notify_failed');
  }
  return true;
}

const flushTexts = defineTexts({
  interrupted: {
    en: '(session interrupted by merge; the reply so far)',
    zh: '（会话因合并中断，以下为已生成的部分）',
  },
});

/** Formats a reply that was interrupted by a merge for storage in the conversation. */
export function wrapPartialAsInterrupted(text: string, locale: Locale = 'zh'): string {
  const note = createTranslator({ flush: flushTexts }, () => locale)('flush.interrupted');
  return `${INTERRUPTED_BY_MERGE_MARKER}\n${note}\n\n${escapeHtml(text)}`;
}
