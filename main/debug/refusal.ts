import {
  canonicalizeLegacyErrorCode,
  type DebugErrorCode,
  type DebugFailure,
} from '../../contracts/debug/error-codes.ts';
import { messageOf } from '../../contracts/message-of.ts';

/** Thrown by a gate of the debug API; `orFailure` turns it into the reply. */
export class Refusal extends Error {
  readonly code: DebugErrorCode;
  /** Named in the advice to open the app first. */
  readonly caller: string;

  constructor(code: DebugErrorCode, message: string, caller = 'debug APIs') {
    super(message);
    this.code = code;
    this.caller = caller;
  }
}

export async function orFailure<T>(work: () => T | Promise<T>): Promise<T | DebugFailure> {
  try {
    return await work();
  } catch (error) {
    return errorResponse(
      error instanceof Refusal ? error : new Refusal('INTERNAL', messageOf(error)),
    );
  }
}

function errorResponse({ code, message: msg, caller }: Refusal): DebugFailure {
  const errorCode = canonicalizeLegacyErrorCode(code) as DebugErrorCode;
  const nextAction =
    errorCode === 'IPC_APP_NOT_FOUND' || errorCode === 'RUN_ID_NOT_FOUND'
      ? `Ensure the app is open and loaded before calling ${caller}`
      : 'See the logs of the main process for details';
  return { ok: false, error: { errorCode, severity: 'error', msg, nextActions: [nextAction] } };
}
