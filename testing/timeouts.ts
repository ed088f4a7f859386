// Time limits of all tests. They only bound how long a failure takes to show, so they are generous
// enough for a slow, busy machine. Tests pass no limits of their own.

/** For one condition: `expect.poll`, `vi.waitFor`, `vi.waitUntil` and Playwright's waits. */
export const WAIT_TIMEOUT_MS = 60_000;
export const UNIT_TEST_TIMEOUT_MS = 180_000;
export const DESKTOP_TEST_TIMEOUT_MS = 420_000;
