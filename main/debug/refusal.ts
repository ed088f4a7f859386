import {
  canonicalizeLegacyErrorCode,
  type DebugErrorCode,
  type DebugFailure,
} from '../../contracts/debug/error-codes.ts';
import { messageOf } from '../../contracts/message-of.ts';

/** Thrown by a gate of the debug API; `orFailure` turns it into the reply. */
export class Refusal extends Error {
  readonly code: DebugErrorCode;

  constructor(code: DebugErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export async function orFailure<T>(work: () => T | Promise<T>): Promise<T | DebugFailure> {
  try {
    return await work();
  } catch (error) {
    return errorResponse(error instanceof Refusal ? error.code : 'INTERNAL', messageOf(error));
  }
}

function errorResponse(code: DebugErrorCode, msg: string): DebugFailure {
  const errorCode = canonicalizeLegacyErrorCode(code) as DebugErrorCode;
  const nextAction =
    errorCode === 'IPC_APP_NOT_FOUND' || errorCode === 'RUN_ID_NOT_FOUND'
      ? 'Ensure the app is open and loaded before calling debug APIs'
      : 'See the logs of the main process for details';
  return { ok: false, error: { errorCode, severity: 'error', msg, nextActions: [nextAction] } };
}
