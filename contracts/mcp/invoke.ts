// One call of an app's tool, as agents make it.
import type { InvokeResponse } from '@kivostrell/kivoagent';

export type { InvokeEnvelope, InvokeResponse } from '@kivostrell/kivoagent';

/** The desktop's own codes. Any other code in a response comes from the app's server. */
export const MCP_ERROR_CODE = {
  /** No answer in time, or the caller aborted. */
  HANDLER_TIMEOUT: -33001,
  /** The app's server or page cannot be reached. */
  SANDBOX_CRASHED: -33002,
} as const;

export function invokeFailure(
  invokeId: string,
  code: keyof typeof MCP_ERROR_CODE,
  message: string,
): InvokeResponse {
  return { invokeId, state: 'error', error: { code: MCP_ERROR_CODE[code], message } };
}
