import type { StartFailureCode } from './interface.ts';

/** A desktop that could not start. The message says what to do. */
export class StartFailure extends Error {
  readonly code: StartFailureCode;
  constructor(code: StartFailureCode, message: string) {
    super(message);
    this.name = 'StartFailure';
    this.code = code;
  }
}
