import type { DebugIPCError } from '../../../contracts/debug/error-codes.ts';
import type { StepErrorCode } from '../../../contracts/debug/simulate.ts';

export class StepFailure extends Error {
  readonly detail: DebugIPCError<StepErrorCode>;

  constructor(errorCode: StepErrorCode, msg: string, nextAction: string) {
    super(msg);
    this.detail = { errorCode, severity: 'error', msg, nextActions: [nextAction] };
  }
}

export const invalidArgument = (msg: string, nextAction: string) =>
  new StepFailure('SIMULATE_INVALID_ARGUMENT', msg, nextAction);
