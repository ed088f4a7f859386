import { execFileSync } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import type {
  RuntimeInstallApi,
  RuntimeInstallProgress,
} from '../../../../contracts/engine/runtime-install.ts';
import { parseQuotaExceeded } from '../errors/quota.ts';
import { installRuntime } from './install-runtime.ts';
import { installCommand } from './SetupCards.tsx';

test('a quota error is recognised by its code or text, with the numbers of its body', () => {
  const body = '429 {"code":"QUOTA_EXCEEDED","resetAfterSec":3600,"limit":100}';
  const cases: [string, object | undefined][] = [
    [JSON.stringify({ error: 'no', code: 'QUOTA_EXCEEDED' }), { message: 'no' }],
    [JSON.stringify({ error: body }), { message: body, resetAfterSec: 3600, limit: 100 }],
    [body, { message: body, resetAfterSec: 3600, limit: 100 }],
    [JSON.stringify({ error: 'no', code: 'quota_exceeded' }), undefined],
  ];
  for (const [payload, quota] of cases) expect(parseQuotaExceeded(payload), payload).toEqual(quota);
});

test('an installation shows its own progress and ends in its outcome', async () => {
  const unsubscribe = vi.fn();
  let push: Parameters<RuntimeInstallApi['kivoagentRuntimeOnProgress']>[0];
  const installer: RuntimeInstallApi = {
    kivoagentRuntimeOnProgress(listener) {
      push = listener;
      return unsubscribe;
    },
    async kivoagentRuntimeInstall() {
      push({ language: 'python', progress: { status: 'downloading' } });
      push({ language: 'node', progress: { status: 'cancelled' } });
      return { ok: false, errorCode: 'NETWORK' };
    },
  };
  const seen: RuntimeInstallProgress[] = [];
  await installRuntime(installer, 'python', (progress) => seen.push(progress));
  expect(seen).toEqual([
    { status: 'idle' },
    { status: 'downloading' },
    { status: 'failed', errorCode: 'NETWORK' },
  ]);
  expect(unsubscribe).toHaveBeenCalledOnce();
});

test('a setup code cannot add a command to the line that the user copies', () => {
  const code = "a'; echo $(id)";
  const [, word] = installCommand(code).split(' -- ');
  expect(execFileSync('sh', ['-c', `printf %s ${word}`], { encoding: 'utf8' })).toBe(code);
});
