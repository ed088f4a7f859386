type ProgramErrorCode =
  'NOT_DECLARED' | 'NOT_FOUND' | 'INSTALL_REQUIRED' | 'SIDECAR_MISSING' | 'INVALID_MANIFEST';

/** Why an app's program cannot be run. */
export class ProgramError extends Error {
  readonly code: ProgramErrorCode;
  /** What might help, or the code of the install that failed. */
  readonly installHint: string | undefined;

  constructor(code: ProgramErrorCode, message: string, installHint?: string) {
    super(message);
    this.code = code;
    this.installHint = installHint;
  }
}
