import { handleOrReject } from '../ipc/registry.ts';

export function start(): void {
  handleOrReject('official:request', async (input) =>
    (await import('./official-bridge.ts')).requestOfficial(input),
  );
}
