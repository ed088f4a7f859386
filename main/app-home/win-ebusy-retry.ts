// Virus scanners, previews and file watchers lock files briefly, so moves are retried.
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../contracts/message-of.ts';
import { type AtomicMvFn, atomicMv } from './atomic-mv.ts';

interface RetryEvent {
  /** Number of the attempt that failed, from 1. */
  attempt: number;
  srcPath: string;
  dstPath: string;
  errorCode: string;
  waitMs: number;
}

interface RetryableMvOptions {
  /** Retries after the first attempt. */
  maxAttempts?: number;
  move?: AtomicMvFn;
  backoffMs?: (failedAttempt: number) => number;
  onRetry?: (event: RetryEvent) => void;
}

export class FileLockedError extends Error {
  override name = 'FileLockedError';
  readonly code = 'FILE_LOCKED';
  readonly userMessage =
    'Detected antivirus or debug tool holding the file. Please close it and retry.';
  readonly userMessageZh = '检测到防毒/调试工具占用文件，请关闭后重试。';
  readonly attempts: number;

  constructor(srcPath: string, dstPath: string, attempts: number, cause: unknown) {
    const reason = messageOf(cause);
    super(`atomicMv ${srcPath} → ${dstPath} failed after ${attempts} attempts: ${reason}`, {
      cause,
    });
    this.attempts = attempts;
  }
}

/** `atomicMv`, retried while another program has a file locked. */
export async function retryableMv(
  srcPath: string,
  dstPath: string,
  options: RetryableMvOptions = {},
): Promise<void> {
  const { maxAttempts = 3, backoffMs = defaultBackoffMs, move = atomicMv, onRetry } = options;
  for (let attempt = 0; ; attempt++) {
    try {
      return await move(srcPath, dstPath);
    } catch (error) {
      if (!isFileLockError(error)) throw error;
      if (attempt >= maxAttempts) throw new FileLockedError(srcPath, dstPath, attempt + 1, error);
      const waitMs = backoffMs(attempt);
      onRetry?.({ attempt: attempt + 1, srcPath, dstPath, errorCode: error.code, waitMs });
      await sleep(waitMs);
    }
  }
}

function isFileLockError(error: unknown): error is { code: string } {
  if (typeof error !== 'object' || error === null || !('code' in error)) return false;
  return error.code === 'EBUSY' || error.code === 'EPERM' || error.code === 'EACCES';
}

/** Exponential backoff from 50 ms to 5 s, with 20% jitter so that concurrent retries spread out. */
export function defaultBackoffMs(
  failedAttempt: number,
  random: () => number = Math.random,
): number {
  const capped = Math.min(50 * 2 ** failedAttempt, 5000);
  return Math.max(10, Math.round(capped + capped * 0.2 * (2 * random() - 1)));
}
