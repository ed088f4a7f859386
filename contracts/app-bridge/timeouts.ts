/** The longest that a page in a frame waits for one call. */
export const BRIDGE_INVOKE_TIMEOUT_MS = 600_000;

/** Below the page's limit, so that the page receives the host's `TIMEOUT` reply first. */
export const BRIDGE_FETCH_ABORT_TIMEOUT_MS = BRIDGE_INVOKE_TIMEOUT_MS - 5_000;
