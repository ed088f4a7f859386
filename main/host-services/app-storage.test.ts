import { runInNewContext } from 'node:vm';
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { expect, test, vi } from 'vitest';
import { setMainWindow } from '../core/main-window.ts';
import { SHELL_PAGE } from '../core/shell-address.ts';
import { readAppStorage } from './app-storage.ts';

test("a failed read is retried, and yields only the app's own valid entries", async () => {
  const entries: Record<string, string> = {
    'kivo-app:notes:kv:count': '3',
    'kivo-app:notes:kv:broken': '{',
    'kivo-app:notes:auth:token': '"secret"',
    'kivo-app:other:kv:count': '4',
  };
  const localStorage = { ...entries, getItem: (name: string) => entries[name] };
  const run = vi.fn(async (script: string) => runInNewContext(script, { localStorage }));
  run.mockRejectedValueOnce(new Error('the shell is reloading'));
  setMainWindow({ page: { url: SHELL_PAGE, run } } as unknown as DesktopWindow);
  expect(await readAppStorage('notes')).toEqual({ count: 3 });
});
