// Vitest has no setting for the timeout of `vi.waitFor` and `vi.waitUntil`, which is one second.
import { vi } from 'vitest';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

const withTimeout = (options: Parameters<typeof vi.waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout: WAIT_TIMEOUT_MS, ...options };

const { waitFor, waitUntil } = vi;
vi.waitFor = (callback, options) => waitFor(callback, withTimeout(options));
vi.waitUntil = (callback, options) => waitUntil(callback, withTimeout(options));
