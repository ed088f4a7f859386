// Merge and discard, interrupted at every file operation.
import { mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { recoverInterruptedBranchOperations } from './boot-recovery.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from './branch-deps.ts';
import { ensureAppBranchDir } from './ensure-branch.ts';
import { readMeta, writeMeta } from './meta.ts';
import { executeDiscard, executeMerge } from './ops.ts';

const appId = 'app.local.notes';
const stable = { 'index.html': 'stable', 'data/notes.txt': 'old notes' };
const edited = { 'index.html': 'edited', 'code/new.js': 'new' };

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
});

const layout = () => buildAppLayoutForBranchOps(appId);
const merge = () => executeMerge(layout(), buildMergeOpsDeps(appId));
const discard = () => executeDiscard(layout(), buildMergeOpsDeps(appId));

async function writeFiles(folder: string, files: Record<string, string>): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), content);
  }
}

async function readFiles(folder: string): Promise<Record<string, string>> {
  const files: Record<string, string> = {};
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = path.slice(folder.length + 1).replaceAll('\\', '/');
    if (entry.isFile()) files[name] = await readFile(path, 'utf8');
  }
  return files;
}

async function makeApp({ withMain = true } = {}): Promise<void> {
  const { appPath, mainPath, branchPath } = layout();
  if (withMain) await writeFiles(mainPath, stable);
  await writeFiles(branchPath, edited);
  const branchCreatedAt = '2026-05-20T11:00:00.000Z';
  await writeMeta(appPath, {
    schemaVersion: 1,
    hasMain: withMain,
    branchCreatedAt,
    custom: 'kept',
  });
}

/** The container's contents, including the trash entries by kind. */
async function snapshot() {
  const { appPath, mainPath, branchPath, trashPath } = layout();
  const trash: [string, Record<string, string>][] = [];
  for (const name of await readdir(trashPath).catch(() => [])) {
    trash.push([name.split('-')[0] as string, await readFiles(join(trashPath, name))]);
  }
  const meta = await readMeta(appPath);
  return {
    main: await readFiles(mainPath).catch(() => undefined),
    branch: await readFiles(branchPath).catch(() => undefined),
    trash,
    record: { hasMain: meta?.hasMain, custom: meta?.custom, marker: meta?.in_progress_op },
    others: (await readdir(appPath)).filter((name) => !/^(main|branch|\.trash)$/.test(name)),
  };
}

const whole = {
  record: { hasMain: true, custom: 'kept', marker: undefined },
  others: ['meta.json'],
};
const untouched = { main: stable, branch: edited, trash: [], ...whole };
const merged = { main: edited, branch: edited, trash: [['main', stable]], ...whole };
const discarded = { main: stable, branch: stable, trash: [['branch', edited]], ...whole };

test('an interrupted merge or discard is completed or rolled back at the next start', async () => {
  const firstMerge = { ...untouched, main: undefined, record: { ...whole.record, hasMain: false } };
  const cases = [
    { prepare: makeApp, run: merge, before: untouched, after: merged },
    { prepare: makeApp, run: discard, before: untouched, after: discarded },
    {
      prepare: () => makeApp({ withMain: false }),
      run: merge,
      before: firstMerge,
      after: { ...merged, trash: [] },
    },
  ];
  for (const { prepare, run, before, after } of cases) {
    const seen = new Set<unknown>();
    await stopAtEveryFileOperation({
      prepare,
      run,
      check: async () => {
        await recoverInterruptedBranchOperations();
        const state = await snapshot();
        const isDone = state.main?.['index.html'] === state.branch?.['index.html'];
        expect(state).toEqual(isDone ? after : before);
        seen.add(isDone);
      },
    });
    expect(seen.size).toBe(2);
  }
});

test('after a failure the user can continue without a restart, and no work is lost', async () => {
  const later = { 'index.html': 'edited later' };
  let outcome: { ok: boolean } | undefined;
  for (const [run, goesOn] of [
    [merge, merge],
    [discard, merge],
    [merge, discard],
  ]) {
    await stopAtEveryFileOperation({
      faults: ['disk-full', 'disk-error'],
      prepare: makeApp,
      run: async () => {
        outcome = await run();
      },
      check: async ({ fault }) => {
        const { main: stableNow } = await snapshot();
        if (fault === 'disk-full' && run === merge) {
          expect(outcome?.ok).toBe(stableNow?.['index.html'] === 'edited');
        }
        await ensureAppBranchDir(appId);
        const { branch } = await snapshot();
        expect(branch).toBeOneOf([edited, stable]);
        await writeFiles(layout().branchPath, later);
        expect(await goesOn()).toMatchObject({ ok: true });

        const { main, branch: final, trash, record } = await snapshot();
        const expected = goesOn === merge ? { ...branch, ...later } : main;
        expect(main).toEqual(final);
        expect(final).toEqual(expected);
        const everything = JSON.stringify([main, trash]);
        for (const text of ['"stable"', '"edited later"']) expect(everything).toContain(text);
        expect(record).toEqual(whole.record);
      },
    });
  }
});

test('an undeletable leftover in the trash does not block the recovery of a merge', async () => {
  await useTemporaryUserData();
  await makeApp();
  const { appPath, mainPath, trashPath } = layout();
  const retryableMv = async (from: string, to: string) => {
    if (to === mainPath) throw new Error('interrupted');
    await rename(from, to);
  };
  expect(await executeMerge(layout(), { retryableMv })).toMatchObject({ ok: false });

  // Not even root can remove a tree whose paths exceed the system's length limit.
  const deep = Array(12).fill('x'.repeat(200)).join('/');
  const [leftover, tail] = [join(trashPath, '.unfinished-branch', deep), join(appPath, 'tail')];
  for (const folder of [leftover, join(tail, deep)]) await mkdir(folder, { recursive: true });
  await rename(tail, join(leftover, 'tail'));
  onTestFinished(() => rename(join(leftover, 'tail'), tail));

  expect(await recoverInterruptedBranchOperations()).toMatchObject([{ isSettled: true }]);
  expect(await readFiles(mainPath)).toEqual(edited);
});
