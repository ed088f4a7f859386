import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeProcess } from '../../../testing/fake-tools.ts';
import { isProcessAlive, killProcessTree } from './process-tree.ts';

test.skipIf(process.platform === 'win32')(
  'a guarded tree ends when its parent is killed',
  async () => {
    const module = new URL('process-tree.ts', import.meta.url);
    const program = `
    import { guardTree, startTree } from '${module}';
    const child = startTree('sh', ['-c', 'sleep 600 & echo $!; wait'], { env: process.env });
    guardTree(child);
    child.stdout.on('data', (pid) => {
      process.kill(-child.pid, 'SIGSTOP');
      process.stdout.write(pid, () => process.kill(process.pid, 'SIGKILL'));
    });`;
    const grandchild = await new Promise<number>((resolve) => {
      const args = ['--input-type=module', '--eval', program];
      execFile(process.execPath, args, (_, stdout) => resolve(Number(stdout)));
    });
    expect(grandchild).toBeGreaterThan(0);
    await vi.waitUntil(() => !isProcessAlive(grandchild), { timeout: 30_000 });
  },
  60_000,
);

test.skipIf(process.platform === 'win32')(
  'on Windows a child is killed directly if its tree cannot be, unless it has ended',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'taskkill-'));
    onTestFinished(() => {
      vi.restoreAllMocks();
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    vi.spyOn(console, 'warn').mockReturnValue();
    vi.stubEnv('PATH', folder);
    fakeProcess({ platform: 'win32' });
    const kill = vi.fn();
    for (const [exitCode, kills] of [
      [0, 0],
      [128, 0],
      [1, 1],
    ] as const) {
      writeFileSync(join(folder, 'taskkill'), `#!/bin/sh\nexit ${exitCode}\n`, { mode: 0o755 });
      killProcessTree({ pid: 1, kill }, true);
      expect(kill, `${exitCode}`).toHaveBeenCalledTimes(kills);
    }
  },
);
