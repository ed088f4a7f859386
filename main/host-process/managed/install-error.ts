import { messageOf } from '../../../contracts/message-of.ts';

type InstallErrorCode =
  | 'REGISTRY_CORRUPT'
  | 'INDEX_NOT_CONFIGURED'
  | 'INDEX_FETCH_FAILED'
  | 'NO_PUBLISHED_RUNTIME'
  | 'NO_PUBLISHED_TOOL'
  | 'DOWNLOAD_FAILED'
  | 'CHECKSUM_FAILED'
  | 'INSTALL_FAILED'
  | 'CANCELLED';

export class InstallError extends Error {
  readonly code: InstallErrorCode;

  constructor(code: InstallErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** Gives a step's failure its code, unless it has one already or the step was aborted. */
export async function failingAs<T>(code: InstallErrorCode, step: () => Promise<T>): Promise<T> {
  try {
    return await step();
  } catch (error) {
    if (error instanceof InstallError) throw error;
    const { name, cause } = error as Error;
    const isAborted = name === 'AbortError' || name === 'TimeoutError';
    // `fetch` only says "fetch failed"; the reason is in the cause.
    const reason = cause && !isAborted ? `: ${messageOf(cause)}` : '';
    throw new InstallError(isAborted ? 'CANCELLED' : code, messageOf(error) + reason);
  }
}
