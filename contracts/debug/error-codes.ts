import { ownValue } from '../records.ts';

/** Maps legacy debug error codes to their current names. */
const formerCodes: Readonly<Record<string, string>> = {
  APP_NOT_FOUND: 'IPC_APP_NOT_FOUND',
  RUN_NOT_FOUND: 'RUN_ID_NOT_FOUND',
  INVALID_ARGS: 'INVALID_PARAMS',
  INTERNAL_ERROR: 'INTERNAL',
};

export function canonicalizeLegacyErrorCode(code: string): string {
  return ownValue(formerCodes, code) ?? code;
}
