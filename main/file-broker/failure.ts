import { messageOf } from '../../contracts/message-of.ts';

export type FileBrokerErrorCode =
  'rev_mismatch' | 'path_denied' | 'size_exceeded' | 'not_found' | 'io_error' | 'protected_file';

/** The error shape that the agent's file tools inspect. */
interface FileBrokerErrorShape extends Error {
  code: FileBrokerErrorCode;
  /** Only with `rev_mismatch`: the revision to read first. */
  currentAppRev?: number;
}

export class FileBrokerError extends Error implements FileBrokerErrorShape {
  override readonly name = 'FileBrokerError';
  readonly code: FileBrokerErrorCode;
  readonly currentAppRev?: number;

  constructor(code: FileBrokerErrorCode, message: string, currentAppRev?: number) {
    super(message);
    this.code = code;
    if (currentAppRev !== undefined) this.currentAppRev = currentAppRev;
  }
}

/** Runs one step and prefixes any I/O error with the step's description. */
export async function step<T>(what: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw ioError(`${what}: ${messageOf(error)}`);
  }
}

export function ioError(message: string): FileBrokerError {
  return new FileBrokerError('io_error', message);
}
