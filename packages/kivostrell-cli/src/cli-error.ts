import { messageOf } from '@kivostrell/node-kit/message-of';

/** A failure whose message tells the user what to do. */
export class CliError extends Error {
  readonly code: string;
  /** Goes into the `data` of the JSON output. */
  readonly data: unknown;

  constructor(code: string, message: string, data: unknown = null) {
    super(message);
    this.code = code;
    this.data = data;
  }
}

export const USAGE_CODE = 'E_USAGE';
export const usageError = (message: string) => new CliError(USAGE_CODE, message);

/** Keeps the code that a message starts with, as in "E_LOCKED: app is leased". */
export function toCliError(thrown: unknown, data: unknown = null): CliError {
  if (thrown instanceof CliError) return thrown;
  const text = messageOf(thrown);
  const [, code = 'E_UNKNOWN', message = text] = /^([A-Z][A-Z_]+): (.*)$/s.exec(text) ?? [];
  return new CliError(code, message, data);
}
