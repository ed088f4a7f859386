import { openerPids } from '@kivostrell/desktop-runtime/surfaces/open-external';
import { expect, test } from 'vitest';
import { fakeProcess, fakeTools } from '../../testing/fake-tools.ts';
import { collectAllChildPids } from './descendants.ts';

test("on Windows, descendants are listed deepest first, without the user's own programs", async () => {
  fakeProcess({ platform: 'win32' });
  const children: Record<string, number[]> = { [process.pid]: [11, 12], 11: [21], 12: [22] };
  const wmic = (...args: string[]) => {
    const pids = children[/\d+/.exec(args[2] ?? '')?.[0] ?? ''] ?? [];
    return ['', 'Node,ProcessId', ...pids.map((pid) => `PC,${pid}`)].join('\r\r\n');
  };
  fakeTools({ wmic });
  openerPids.add(12);
  expect(await collectAllChildPids()).toEqual([21, 11]);
});
