import { definePorts } from '../core/ports.ts';

export const updatePorts = definePorts<{
  /** Disposes every service, and waits for that at most this long. */
  awaitFullShutdown(timeoutMs: number): Promise<void>;
}>({ awaitFullShutdown: async () => {} });
