import type { InstallError, InstallErrorCode } from '../../contracts/install/records.ts';
import { ManifestValidationError } from '../../contracts/manifest/problem.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { KivoZipError } from '../../contracts/package/zip/rules.ts';

export class InstallFailure extends Error {
  override name = 'InstallFailure';
  readonly code: InstallErrorCode;
  readonly details: InstallError['details'];

  constructor(code: InstallErrorCode, message: string, details?: InstallError['details']) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

export function toInstallError(error: unknown): InstallError {
  const message = messageOf(error);
  if (error instanceof InstallFailure) {
    return { code: error.code, message, ...(error.details && { details: error.details }) };
  }
  if (error instanceof KivoZipError || error instanceof ManifestValidationError) {
    return { code: 'E_VALIDATION', message };
  }
  return { code: isSystemError(error) ? 'E_IO' : 'E_INTERNAL', message };
}

/** File system errors carry a code such as ENOSPC; Node's own codes start with "ERR_". */
function isSystemError(error: unknown): boolean {
  const code = (error as NodeJS.ErrnoException | undefined)?.code;
  return typeof code === 'string' && !code.startsWith('ERR_');
}

/** For clean-up and other side work: logs a failure and carries on. Returns whether it succeeded. */
export async function attempt(what: string, work: () => unknown): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    console.warn(`[install] ${what} failed: ${messageOf(error)}`);
    return false;
  }
}
