import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { readMeta, writeMeta } from './meta.ts';
import {
  type ReadMainFileAuditEntry,
  type ReadMainFileDeps,
  ReadMainFileRateLimiter,
  readMainFile,
} from './read-main-file.ts';
import { appendReadMainFilePrompt, READ_MAIN_FILE_TOOL_PROMPT } from './read-main-file-prompt.ts';
import { resolveMainPath } from './read-main-file-tool.ts';

afterEach(() => void vi.useRealTimers());

test('the agent reads files of the stable copy and nothing else, and every call is recorded', async () => {
  await useTemporaryUserData();
  await mkdir(join(resolveAppDir('app', 'main'), 'code'), { recursive: true });
  await writeFile(join(resolveAppDir('app', 'main'), 'code/a.js'), 'stable ü');
  await writeFile(join(resolveAppDir('app', 'main'), 'full.txt'), 'x'.repeat(524_288));
  await writeFile(join(resolveAppDir('app', 'main'), 'long.txt'), 'x'.repeat(524_289));
  await symlink('..', join(resolveAppDir('app', 'main'), 'link'));
  const branchCreatedAt = new Date().toISOString();
  await writeMeta(getAppContainerDir('app'), { schemaVersion: 1, hasMain: true, branchCreatedAt });

  const audit: ReadMainFileAuditEntry[] = [];
  const deps: ReadMainFileDeps = {
    limiter: new ReadMainFileRateLimiter({ maxCalls: 8 }),
    auditLog: (entry) => audit.push(entry),
    resolveMainPath,
    readMeta: (appId) => readMeta(getAppContainerDir(appId)),
  };
  const cases: [appId: string, path: string, outcome: string, bytes: number][] = [
    ['app', 'code/a.js', 'stable ü', 9],
    ['app', 'full.txt', 'x'.repeat(524_288), 524_288],
    ['app', 'long.txt', 'TOO_LARGE', 524_289],
    ['app', 'gone.js', 'NOT_FOUND', 0],
    ['app', 'code', 'NOT_FOUND', 0],
    ['app', '../branch/a.js', 'PATH_INVALID', 0],
    ['app', 'link/meta.json', 'PATH_INVALID', 0],
    ['app', 'code/a.js/x', 'IO_ERROR', 0],
    ['app', 'code/a.js', 'RATE_LIMITED', 0],
    ['new.app', 'gone.js', 'NO_MAIN', 0],
  ];
  for (const [appId, relativePath, outcome, bytes] of cases) {
    const result = await readMainFile({ appId, relativePath }, deps);
    expect(result.ok ? result.content : result.error.code).toBe(outcome);
    const errorCode = result.ok ? {} : { errorCode: outcome };
    expect(audit.at(-1)).toEqual({
      ...{ appId, relativePath, bytes, ok: result.ok, ...errorCode },
      ts: expect.stringMatching(/Z$/),
    });
  }

  const warn = vi.spyOn(console, 'warn').mockReturnValueOnce();
  const auditLog = () => Promise.reject(new Error('full'));
  const limiter = new ReadMainFileRateLimiter();
  const request = { appId: 'app', relativePath: 'code/a.js' };
  expect(await readMainFile(request, { ...deps, auditLog, limiter })).toMatchObject({ ok: true });
  expect(warn).toHaveBeenCalledOnce();
});

test('the rate limit counts calls in a sliding window', () => {
  vi.useFakeTimers({ now: 1_000 });
  const limiter = new ReadMainFileRateLimiter({ maxCalls: 2 });
  expect(limiter.getRemaining('a')).toEqual({ allowed: 2, resetAt: 0 });
  expect([limiter.check('a'), limiter.check('a'), limiter.check('a'), limiter.check('b')]).toEqual([
    true,
    true,
    false,
    true,
  ]);
  expect(limiter.getRemaining('a')).toEqual({ allowed: 0, resetAt: 61_000 });
  vi.setSystemTime(61_000);
  expect(limiter.check('a')).toBe(false);
  vi.setSystemTime(61_001);
  expect(limiter.check('a')).toBe(true);
  limiter.check('a');
  expect(limiter.check('a')).toBe(false);
  // The clock was set back.
  vi.setSystemTime(2_000);
  expect(limiter.check('a')).toBe(true);
});

test('a system message gets the tool text once', () => {
  const prompt = appendReadMainFilePrompt(' One.\n\nTwo: NO_MAIN \n');
  expect(prompt).toBe(` One.\n\nTwo: NO_MAIN\n\n${READ_MAIN_FILE_TOOL_PROMPT}`);
  expect(appendReadMainFilePrompt(prompt)).toBe(prompt);
  expect(appendReadMainFilePrompt(' \n')).toBe(READ_MAIN_FILE_TOOL_PROMPT);
});
