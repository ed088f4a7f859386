import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import { expect, test } from 'vitest';
import { runCliJsonCommand, runCliWithLockRetry } from './run-cli.ts';
import { runCommandCollect } from './run-command.ts';

function hostWithTool(script: string) {
  const folder = mkdtempSync(join(tmpdir(), 'tool-'));
  const kivostrellCli = join(folder, 'tool.cjs');
  writeFileSync(kivostrellCli, script);
  return { kivostrellCli, appDataRoot: folder, discoveryPath: '', hostBinariesRoot: '' };
}

test('error lines are whole, even when a chunk ends inside a character', async () => {
  const script = `const bytes = Buffer.from('一\\n二'); process.stderr.write(bytes.subarray(0, 2));
    setTimeout(() => process.stderr.write(bytes.subarray(2)), 50)`;
  const lines: string[] = [];
  await runCommandCollect(process.execPath, ['-e', script], { onErrorLine: (l) => lines.push(l) });
  expect(lines).toEqual(['一', '二']);
});

test('an abort ends a child that ignores the request to stop; a timeout answers at once', async () => {
  const args = [
    '-e',
    "process.on('SIGTERM', () => {}); console.error(process.pid); setInterval(() => {}, 99)",
  ];
  const controller = new AbortController();
  const result = await runCommandCollect(process.execPath, args, {
    signal: controller.signal,
    onErrorLine: (pid) => controller.abort(pid),
  });
  expect(result).toMatchObject({ code: 130, aborted: true });
  expect(isProcessAlive(Number(controller.signal.reason))).toBe(false);

  const late = await runCommandCollect(process.execPath, args, { timeoutMs: 1 });
  expect(late).toMatchObject({ code: 124, timedOut: true });
});

test('only the director lock is waited for, and only up to the limit', async () => {
  const locked = 'Error [E_LOCKED]: app a.b already has a running director session: r';
  const failWith = (text: string) => `console.error('${text}'); process.exitCode = 1;`;
  const lockedOnce = `const fs = require('node:fs'), mark = __filename + '.seen';
    if (!fs.existsSync(mark)) { fs.writeFileSync(mark, ''); ${failWith(locked)} }`;
  expect([
    await runCliWithLockRetry(hostWithTool(lockedOnce), []),
    await runCliWithLockRetry(hostWithTool(failWith(locked)), [], { lockWaitMs: 200 }),
    await runCliWithLockRetry(hostWithTool(failWith('Error [E_IO]: full')), []),
  ]).toMatchObject([
    { code: 0, lockAttempts: 1, lockTimedOut: false },
    { code: 1, lockTimedOut: true },
    { code: 1, lockAttempts: 0, lockTimedOut: false },
  ]);
});

test("a caller cannot point the tool at another desktop's data", async () => {
  const host = hostWithTool(
    "console.log('{noise'); console.log(JSON.stringify([process.env.KIVOSTRELL_APP_DATA_ROOT]))",
  );
  const { json } = await runCliJsonCommand(host, [], { env: { KIVOSTRELL_APP_DATA_ROOT: '/x' } });
  expect(json).toEqual([host.appDataRoot]);
});
