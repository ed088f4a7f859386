// Gives a test file a network of its own, in which nothing can reach another host.
import { execFile, spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { describe, expect, test } from 'vitest';
import { DESKTOP_TEST_TIMEOUT_MS } from './timeouts.ts';

/** The machine's address there. Every address of its /24 network is this machine too. */
export const LAN_ADDRESS = '192.168.77.1';

const cwd = fileURLToPath(new URL('..', import.meta.url));
const setUp = `PATH=$PATH:/usr/sbin:/sbin; ip link set lo up multicast on && ip addr add ${LAN_ADDRESS}/24 dev lo && ip route add 224.0.0.0/4 dev lo src ${LAN_ADDRESS}`;

/** Runs `file` again in a new network namespace, and defines its tests only there. Linux only. */
export function describeOnPrivateLan(file: string, name: string, defineTests: () => void): void {
  if (process.env.KIVOSTRELL_TEST_PRIVATE_LAN) {
    describe(name, defineTests);
    return;
  }
  const isPossible = spawnSync('unshare', ['-rn', 'sh', '-c', setUp]).status === 0;
  test.runIf(isPossible)(name, { timeout: 3 * DESKTOP_TEST_TIMEOUT_MS }, async ({ signal }) => {
    const vitest = [process.execPath, 'node_modules/vitest/vitest.mjs', 'run', file];
    const env = { ...process.env, KIVOSTRELL_TEST_PRIVATE_LAN: '1' };
    const failure = await new Promise((resolve) =>
      execFile(
        'unshare',
        ['-rn', 'sh', '-c', `${setUp} && exec "$@"`, 'sh', ...vitest],
        { cwd, env, signal },
        (error, output) => resolve(error && `${error.message}\n${output}`),
      ),
    );
    expect(failure, `${failure}`).toBeNull();
  });
}
