// Writes to the apps' logs, fire and forget: a failed write is ignored.
import { sha256 as digest } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type {
  ErrorSample,
  FeedbackEvent,
  LifecycleEvent,
  ViolationEntry,
} from '../contracts/log-events.ts';
import { desktopAPI } from './desktop-api.ts';

export const logLifecycle = (appId: string, event: LifecycleEvent): void =>
  write(() => desktopAPI()?.logLifecycle?.(appId, event));

export const logFeedback = (appId: string, event: FeedbackEvent): void =>
  write(() => desktopAPI()?.logFeedback?.(appId, event));

export const logRuntimeError = (appId: string, sample: ErrorSample): void =>
  write(() => desktopAPI()?.logRuntimeError?.(appId, sample));

export const logViolations = (
  appId: string,
  contentHash: string,
  violations: ViolationEntry[],
): void => write(() => desktopAPI()?.logViolations?.(appId, contentHash, violations));

/** 0 when the revision is unknown. */
export async function getAppRev(appId: string): Promise<number> {
  try {
    return (await desktopAPI()?.logAppRev?.(appId)) || 0;
  } catch {
    return 0;
  }
}

/** Hex digest, for the content hashes in log records. */
export const sha256 = (text: string): string => bytesToHex(digest(utf8ToBytes(text)));

function write(send: () => Promise<unknown> | undefined): void {
  try {
    send()?.catch(() => {});
  } catch {}
}
