// The macOS release with fake signing and imaging tools. Its update helper runs for real.
import { execFileSync, spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { BundleInstaller } from '@kivostrell/desktop-runtime/updates/bundle-installer';
import { sha512Of } from '@kivostrell/desktop-runtime/updates/download';
import { parseFeed } from '@kivostrell/desktop-runtime/updates/feed';
import { expect, onTestFinished, test } from 'vitest';
import { fakeTools } from '../../testing/fake-tools.ts';
import { writeFiles } from '../../testing/sample-package.ts';
import { root } from './bundle.ts';
import { buildMacRelease } from './mac.ts';

test('both processors get a signed bundle, and the fallback can swap one for an update', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'mac-release-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const writeLast = (...args: string[]) => writeFileSync(args.at(-1) ?? '', args.join());
  const { calls, detached } = fakeTools({
    npm: (_verb, _flag, project = '') => {
      if (basename(project) === 'node') {
        const bin = join(project, 'node_modules', 'node-darwin', 'bin');
        writeFiles(bin, { node: `#!/bin/sh\nexec '${process.execPath}' "$@"\n` });
        execFileSync('chmod', ['+x', join(bin, 'node')]);
        return;
      }
      mkdirSync(join(project, 'node_modules'));
      for (const name of readdirSync(join(root, 'node_modules'))) {
        symlinkSync(join(root, 'node_modules', name), join(project, 'node_modules', name));
      }
    },
    node: () => {},
    codesign: () => {},
    ditto: writeLast,
    hdiutil: writeLast,
    xcrun: writeLast,
  });
  const signing = { identity: 'Us', notaryProfile: 'ours' };
  await buildMacRelease(folder, { version: '1.0.0', settings: {} }, signing);

  const feed = parseFeed(readFileSync(join(folder, 'beta-mac.yml'), 'utf8'));
  const names = ['-mac.zip', '.dmg', '-arm64-mac.zip', '-arm64.dmg'];
  expect(feed.files.map(({ url }) => url.replace('KivoStrell-1.0.0', ''))).toEqual(names);
  for (const { url, sha512 } of feed.files) expect(await sha512Of(join(folder, url))).toBe(sha512);
  const bundle = join(folder, 'mac-arm64', 'KivoStrell.app');
  const signed = calls.filter(([tool]) => tool === 'codesign').map((call) => call.at(-1));
  expect(signed).toContain(join(bundle, 'Contents/Resources/bin/node'));
  expect(signed.at(-1)).toBe(bundle);

  // The hand-off is lost, since nothing starts detached here.
  const [update, cache] = [join(folder, 'New & Better.app'), join(folder, 'cache')];
  writeFiles(update, { 'Contents/new': '' });
  const installer = new BundleInstaller(bundle, cache);
  installer.install({ version: '2.0.0', file: '', folder: update }, { relaunches: false });
  const [helper = '', handOver = []] = detached.mock.calls[0] ?? [];
  const [log, bin] = [join(folder, 'log'), join(folder, 'bin')];
  mkdirSync(bin);
  symlinkSync('/usr/bin/true', join(bin, 'sleep'));
  const fallback = [join(root, 'main/updates/mac/fallback.sh'), '0', helper, ...handOver];
  const runFallback = (lockOwner: number) => {
    writeFileSync(`${handOver[1]}.lock`, `${lockOwner}`);
    execFileSync('/bin/sh', [...fallback, bundle, '2.0.0', log], { env: { PATH: bin } });
  };
  // A helper that is still at work is left alone; one that has died is replaced.
  runFallback(process.pid);
  expect(readdirSync(join(bundle, 'Contents'))).not.toContain('new');
  runFallback(spawnSync('true').pid);
  expect(readFileSync(log, 'utf8')).toContain('ShipIt exited status=0');
  expect(readdirSync(join(bundle, 'Contents'))).toEqual(['new']);
  expect([readdirSync(cache), existsSync(`${bundle}.old`)]).toEqual([[], false]);
});
