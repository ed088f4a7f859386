import { spawnSync } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import { buildAppLayoutForBranchOps } from '../main/app-branch/branch-deps.ts';
import { executeMerge } from '../main/app-branch/ops.ts';
import { getFileBroker } from '../main/file-broker/services.ts';
import { useTemporaryUserData } from '../testing/user-data.ts';

const list = (...args: string[]) => {
  const script = [`${import.meta.dirname}/list-app.ts`, ...args];
  const { status, stdout, stderr } = spawnSync(process.execPath, script, { encoding: 'utf8' });
  return `${status} ${stdout}${stderr}`;
};

test('a script lists the copies, the trash and the log of an app, and says what it cannot find', async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'log').mockReturnValue();
  const appId = 'app.local.notes';
  for (const expectedAppRev of [0, 1]) {
    const change = { appId, relativePath: 'index.html', content: `${expectedAppRev}` };
    await getFileBroker().writeAppFile({ ...change, expectedAppRev });
    await executeMerge(buildAppLayoutForBranchOps(appId));
  }
  expect(list()).toMatch(/^0 +app\.local\.notes +revision 2 +main and branch$/m);
  expect(list(appId, '1')).toMatch(
    /^0 app\.local\.notes: revision 2, branch clean.*main +1 B.*Trash\n +main-\S+ +1 B\n.*entries\n[^\n]*app_rev=2[^\n]*file=index\.html[^\n]*\n$/s,
  );
  for (const unknown of ['nope', '..']) expect(list(unknown)).toMatch(/^1 There is no app/);
});
