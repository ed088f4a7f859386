import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { atomicMv } from '../app-home/atomic-mv.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from './branch-deps.ts';
import { ensureAppBranchDir } from './ensure-branch.ts';
import { executeRecovery } from './execute-recovery.ts';
import { hashComparableAppFiles } from './hash.ts';
import { type InProgressOp, readMeta, setInProgressOp, writeMeta } from './meta.ts';
import { executeDiscard, executeMerge, type MergeProgressEvent } from './ops.ts';
import { type BranchOpsLayout, planBootRecovery } from './recovery.ts';

const appId = 'app.local.notes';
let layout: BranchOpsLayout;

beforeEach(async () => {
  await useTemporaryUserData();
  layout = buildAppLayoutForBranchOps(appId);
  await ensureAppBranchDir(appId);
  vi.spyOn(console, 'warn').mockReturnValue();
});

async function write(folder: string, page: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'index.html'), page);
}

const read = (folder: string) =>
  readFile(join(folder, 'index.html'), 'utf8').catch(() => undefined);
const pages = async () => [await read(layout.mainPath), await read(layout.branchPath)];

test('merge and discard replace one copy by the other, keep the old one and report', async () => {
  const phases: string[] = [];
  const deps = {
    ...buildMergeOpsDeps(appId),
    gracefulFlushWorker: vi.fn(async () => {}),
    onProgress: (event: MergeProgressEvent) => phases.push(event.phase),
  };
  await write(layout.branchPath, 'A');
  expect(await executeDiscard(layout)).toMatchObject({ ok: false, error: { code: 'NO_MAIN' } });
  expect(await executeMerge(layout, deps)).toEqual({ ok: true, hadMain: false });
  expect(phases).toEqual([
    'graceful_flush',
    'preflush_sqlite',
    'mv_branch_to_main',
    'clone_main_to_branch',
    'fsync_container',
    'clear_in_progress_op',
    'trash_gc',
    'done',
  ]);
  expect(deps.gracefulFlushWorker).toHaveBeenCalledWith(appId);

  await write(layout.branchPath, 'B');
  expect(await pages()).toEqual(['A', 'B']);
  const merged = await executeMerge(layout, deps);
  expect(merged).toMatchObject({ ok: true, hadMain: true });
  expect(await read(join(layout.trashPath, merged.newMainTrashName ?? ''))).toBe('A');

  await write(layout.branchPath, 'broken');
  const discarded = await executeDiscard(layout);
  expect(await read(join(layout.trashPath, discarded.oldBranchTrashName ?? ''))).toBe('broken');
  expect(await pages()).toEqual(['B', 'B']);
  const meta = await readMeta(layout.appPath);
  const hash = await hashComparableAppFiles(layout.branchPath);
  expect(meta).toMatchObject({ hasMain: true, branchBaseHash: hash, mainHash: hash });
  expect(meta?.branchBaseAt).toBe(meta?.branchReforkedAt);
});

test('an app with an empty branch copy keeps its stable copy', async () => {
  await write(layout.mainPath, 'A');
  for (const prepare of [() => {}, () => rm(layout.branchPath, { recursive: true })]) {
    await prepare();
    expect(await executeMerge(layout)).toMatchObject({ ok: false, error: { code: 'ENOENT' } });
    expect(await read(layout.mainPath)).toBe('A');
  }
  // The next edit starts from the stable copy.
  await ensureAppBranchDir(appId);
  expect(await pages()).toEqual(['A', 'A']);
});

test('a merge waits for the lock holder and includes what it wrote', async () => {
  await write(layout.branchPath, 'half');
  const writing = withContainerLock(appId, async () => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    await write(layout.branchPath, 'whole');
  });
  const results = await Promise.all([executeMerge(layout), executeMerge(layout), writing]);
  expect(results.slice(0, 2)).toMatchObject([{ ok: true }, { ok: true }]);
  expect(await pages()).toEqual(['whole', 'whole']);
});

test('a discard after a merge that failed on a locked file restores the stable copy', async () => {
  await write(layout.mainPath, 'A');
  await write(layout.branchPath, 'B');
  const result = await executeMerge(layout, {
    retryableMv: async (from, to) => {
      if (from === layout.branchPath)
        throw Object.assign(new Error('held'), { code: 'FILE_LOCKED' });
      await atomicMv(from, to);
    },
  });
  expect(result).toMatchObject({ ok: false, hadMain: true, error: { code: 'FILE_LOCKED' } });
  expect(await pages()).toEqual([undefined, 'B']);
  expect(await executeDiscard(layout)).toMatchObject({ ok: true });
  expect(await pages()).toEqual(['A', 'A']);
});

const ts = '2026-05-20T20:00:00.000Z';
const main = 'main-2026-05-20T20-00-00.000Z';
const branch = 'branch-2026-05-20T20-00-00.000Z';

/** The folders that exist; "trash" is the entry named by the marker. */
type Folders = 'main' | 'branch' | 'trash';

test('the folders show how far an interrupted operation got', async () => {
  const merge = (step: 1 | 2 | 3, oldMainTrashName?: string): InProgressOp => {
    return { type: 'merge', step, ts, ...(oldMainTrashName && { oldMainTrashName }) };
  };
  const discard = (step: 1 | 2, oldBranchTrashName?: string): InProgressOp => {
    return { type: 'discard', step, ts, ...(oldBranchTrashName && { oldBranchTrashName }) };
  };
  const cases: [InProgressOp, Folders[], string][] = [
    [merge(1, main), ['main', 'branch'], 'clear'],
    [merge(1, main), ['trash', 'branch'], 'redo_merge 2'],
    [merge(1, main), ['branch'], 'merge step=1 expected main/'],
    [merge(2, main), ['trash', 'branch'], 'redo_merge 2'],
    [merge(2, main), ['trash', 'main'], 'redo_merge 3'],
    [merge(2, main), ['trash', 'main', 'branch'], 'redo_merge 3'],
    [merge(2, main), ['trash'], 'merge step=2 expected branch/'],
    [merge(2, main), ['branch'], 'merge step=2 expected trash entry'],
    [merge(2, main), [], 'merge step=2 expected both'],
    [merge(2, '../main'), ['trash', 'branch'], 'merge step=2 missing oldMainTrashName'],
    [merge(3, main), ['trash', 'main'], 'redo_merge 3'],
    [merge(3, main), ['trash', 'branch'], 'merge step=3 expected'],
    // An app's first merge has nothing to set aside.
    [merge(1), ['branch'], 'clear'],
    [merge(2), ['branch'], 'redo_merge 2'],
    [merge(2), ['main'], 'redo_merge 3'],
    [discard(1, branch), ['main', 'branch'], 'clear'],
    [discard(1, branch), ['main', 'trash'], 'redo_discard 2'],
    [discard(1, branch), ['main'], 'discard step=1 expected branch/'],
    [discard(2, branch), ['main', 'trash'], 'redo_discard 2'],
    [discard(2, branch), ['main'], 'discard step=2 expected trash entry'],
    [discard(2, 'a..b'), ['main', 'branch'], 'discard step=2 missing oldBranchTrashName'],
    [discard(2), ['main'], 'redo_discard 2'],
  ];
  for (const [op, folders, expected] of cases) {
    await rm(layout.appPath, { recursive: true });
    const hasMain = op.type === 'discard' || 'oldMainTrashName' in op;
    await mkdir(layout.appPath);
    await writeMeta(layout.appPath, { schemaVersion: 1, hasMain, branchCreatedAt: ts });
    await setInProgressOp(layout.appPath, op);
    const trashEntry = join(layout.trashPath, op.type === 'merge' ? main : branch);
    const paths = { main: layout.mainPath, branch: layout.branchPath, trash: trashEntry };
    for (const folder of folders) await write(paths[folder], folder);

    const decision = await planBootRecovery(layout);
    const { kind, fromStep, reason } = decision as Record<string, string>;
    const outcome = reason ?? [kind, fromStep].join(' ').trim();
    expect(outcome, `${JSON.stringify(op)} ${folders}`).toContain(expected);
    if (kind === 'manual') {
      await expect(executeRecovery(layout, decision)).rejects.toThrow('Manual recovery required: ');
    } else {
      await executeRecovery(layout, decision);
      expect(await planBootRecovery(layout)).toEqual({ kind: 'idle' });
    }
  }
});

test('a copy that a recovery replaces goes to the trash', async () => {
  await write(layout.mainPath, 'A');
  await writeFile(join(layout.mainPath, 'code.js'), '');
  await write(layout.branchPath, 'half');
  await executeRecovery(layout, { kind: 'redo_discard', fromStep: 2 });
  expect(await pages()).toEqual(['A', 'A']);
  const [entry = ''] = await readdir(layout.trashPath);
  expect(await read(join(layout.trashPath, entry))).toBe('half');
});
