import { ownValue } from '../records.ts';

/** Names that debug errors went by in other families → the one name they have now. */
const formerCodes: Readonly<Record<string, string>> = {
  APP_NOT_FOUND: 'IPC_APP_NOT_FOUND',
  RUN_NOT_FOUND: 'RUN_ID_NOT_FOUND',
  INVALID_ARGS: 'INVALID_PARAMS',
  INTERNAL_ERROR: 'INTERNAL',
};

export function canonicalizeLegacyErrorCode(code: string): string {
  return ownValue(formerCodes, code) ?? code;
}
