import { mkdir, mkdtemp, rm, symlink, truncate, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { atomicClone } from '../app-home/atomic-mv.ts';
import { hashComparableAppFiles, newestComparableFileMtimeMs } from './hash.ts';

let folder = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'app-hash-'));
});
afterEach(() => rm(folder, { recursive: true }));

async function write(path: string, content = ''): Promise<void> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), content);
}

test('the digest is compatible with previously stored digests', async () => {
  expect(await hashComparableAppFiles(join(folder, 'missing'))).toBeUndefined();
  expect(await hashComparableAppFiles(folder)).toBe(
    'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855',
  );
  await write('a.txt', 'abc');
  expect(await hashComparableAppFiles(folder)).toBe(
    'a10837077741bee1d71354fdb32a3bccc7b5cf595c316ba47a1974a22079aad5',
  );
});

test('edits change the digest; publishing, databases and system files do not', async () => {
  const manifest = (fields: object) => write('manifest.json', JSON.stringify(fields));
  const deep = '1/2/3/4/5/6/7/8/9';
  await write('index.html', 'page');
  await write(`${deep}/x`);
  await manifest({ id: 'a', version: '1', entry: { b: 1, a: 2 } });

  const same: [string, () => Promise<unknown>][] = [
    ['version', () => manifest({ entry: { a: 2, b: 1 }, version: '2', meta: {}, id: 'a' })],
    ['system file', () => write('code/../.DS_Store')],
    ['publication snapshot', () => write('.marketplace-snapshot.json')],
    ['release record', () => write('.release.json')],
    ['database', () => write('cache.DB')],
    ['health', () => write('app-health.json')],
    ['run snapshot', () => write('.run-snapshot-r1/index.html')],
    ['generated tool declaration', () => write('.kivoagent/app-mcp.json')],
    ['unfinished write', () => write('index.html.tmp-12-1798270083339-bk1owc')],
    ['link', () => symlink('index.html', join(folder, 'link'))],
    ['too deep', () => writeFile(join(folder, deep, 'x'), 'changed')],
  ];
  const changed: [string, () => Promise<unknown>][] = [
    ['manifest field', () => manifest({ id: 'b' })],
    ['broken manifest', () => write('manifest.json', '{')],
    ['inner manifest', () => write('code/manifest.json', '{"version":1}')],
    ['write-ahead log', () => write('data.sqlite-wal')],
    ['inner health', () => write('code/app-health.json')],
    ['empty folder', () => mkdir(join(folder, 'empty'))],
  ];
  let before = await hashComparableAppFiles(folder);
  for (const [name, change] of same) {
    await change();
    expect(await hashComparableAppFiles(folder), name).toBe(before);
  }
  for (const [name, change] of changed) {
    await change();
    const after = await hashComparableAppFiles(folder);
    expect(after, name).not.toBe(before);
    before = after;
  }
});

test("a clone has its source's digest, even for files hashed by modification time", async () => {
  const file = join(folder, 'app', 'large.bin');
  await write('app/large.bin');
  await truncate(file, 10 * 1024 * 1024 + 1);
  await mkdir(join(folder, 'app/1/2/3/4/5/6/7/8/9'), { recursive: true });
  await utimes(file, 1_700_000_000, 1_700_000_000.007);
  await utimes(join(folder, 'app/1/2/3/4/5/6/7/8/9'), 1, 1);
  await atomicClone(join(folder, 'app'), join(folder, 'clone'));

  const digest = await hashComparableAppFiles(join(folder, 'app'));
  expect(await hashComparableAppFiles(join(folder, 'clone'))).toBe(digest);
  expect(await newestComparableFileMtimeMs(join(folder, 'app'))).toBe(1_700_000_000_007);
  await utimes(file, 1, 1);
  expect(await hashComparableAppFiles(join(folder, 'app'))).not.toBe(digest);
});
