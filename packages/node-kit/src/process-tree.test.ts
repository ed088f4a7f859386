import { execFile } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import { isProcessAlive } from './process-tree.ts';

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
