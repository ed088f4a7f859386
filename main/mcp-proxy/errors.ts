// Translates between the numeric codes of invoke responses and the errors of the MCP channel.
import type {
  ToolCallError,
  ToolCallFailure,
  ToolCallResult,
} from '../../contracts/ipc/app-tools.ts';
import { type InvokeResponse, MCP_ERROR_CODE } from '../../contracts/mcp/invoke.ts';
import { isRecord, isText } from '../../contracts/records.ts';

export const INTERNAL_ERROR = -32603;
export const METHOD_NOT_FOUND = -32601;
export const REFUSED = -32001;

const serverSideCodes = new Map<unknown, ToolCallError['code']>([
  [-32602, 'E_PARAM'],
  [METHOD_NOT_FOUND, 'E_SCHEMA_MISMATCH'],
  [REFUSED, 'E_DENIED'],
]);

const kindOfCode = (code: unknown) => serverSideCodes.get(code) ?? 'E_HANDLER_THROW';

export function desktopFailure(
  code: ToolCallError['code'],
  message: string,
  retryable = false,
): ToolCallFailure {
  return { ok: false, error: { code, message, retryable, origin: 'desktop' } };
}

export const errAppNotFound = (appId: string) =>
  desktopFailure('E_APP_NOT_FOUND', `shadow registry has no app_id=${appId}`);

export const errAppBroken = (appId: string, detail: string) =>
  desktopFailure('E_APP_BROKEN', `${appId}: ${detail}`, true);

const errTimeout = (appId: string, toolName: string, limitMs: number) =>
  desktopFailure('E_TIMEOUT', `${appId}.${toolName} exceeded ${limitMs}ms`, true);

/** The `error` member of a server's reply, which may be anything. */
export function readServerError(error: unknown): NonNullable<InvokeResponse['error']> {
  const { code, message: text, data } = isRecord(error) ? error : { message: error };
  const kind = isRecord(data) && isText(data.code) ? data.code : kindOfCode(code);
  const message = isText(text) ? text : kind;
  return {
    code: typeof code === 'number' ? code : INTERNAL_ERROR,
    message,
    ...(kind !== message && { suggestedFix: `error_kind=${kind}` }),
  };
}

export function invokeResponseToLegacy(
  appId: string,
  toolName: string,
  { state, result, error, lastSeen }: InvokeResponse,
  limitMs: number,
): ToolCallResult {
  if (state === 'ok') return { ok: true, result };
  if (state === 'recovering') {
    return errAppBroken(
      appId,
      `sandbox recovering (lastSeen=${lastSeen ?? 'unknown'}); rev3 callers should use callToolEnveloped to await heartbeat`,
    );
  }
  if (!error) return errAppBroken(appId, `tool ${toolName} failed without error detail`);
  const { code, message } = error;
  if (code === MCP_ERROR_CODE.HANDLER_TIMEOUT) return errTimeout(appId, toolName, limitMs);
  if (code === MCP_ERROR_CODE.SANDBOX_CRASHED) return errAppBroken(appId, message);
  return {
    ok: false,
    error: { code: kindOfCode(code), message, retryable: false, origin: 'handler' },
  };
}
