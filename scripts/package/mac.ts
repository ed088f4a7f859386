// The macOS release: a bundle for each processor, as a disk image to install and a ZIP to update.
import { globSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { SHIPIT_PATH } from '@kivostrell/desktop-runtime/updates/bundle-installer';
import { archiveName } from '@kivostrell/desktop-runtime/updates/feed';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { BUNDLE_ID } from '../../main/updates/installation.ts';
import { writeFeed } from '../release/feeds.ts';
import { root } from './bundle.ts';
import { fetchBinaries } from './fetch-binaries.ts';
import {
  type Binaries,
  copyLauncher,
  fillProgramFolder,
  PRODUCT,
  type Release,
} from './program-folder.ts';

const entitlements = join(import.meta.dirname, 'entitlements.mac.plist');
const releaseTool = (name: string) => join(root, 'scripts', 'release', name);

/**
 * macOS asks the user in the name of this bundle, also for the browser that we start, and ends a
 * process that uses one of these without a reason given.
 */
const usedDevices = {
  NSCameraUsageDescription: ['the camera', '摄像头'],
  NSMicrophoneUsageDescription: ['the microphone', '麦克风'],
  NSLocationUsageDescription: ['your location', '你的位置'],
  NSBluetoothAlwaysUsageDescription: ['Bluetooth devices', '蓝牙设备'],
  NSLocalNetworkUsageDescription: ['devices in your network', '局域网中的设备'],
} as const;

/** Without an identity the bundles are signed ad hoc, and every update is a manual install. */
interface Signing {
  identity?: string | undefined;
  /** A keychain profile of `notarytool`. */
  notaryProfile?: string | undefined;
}

export async function buildMacRelease(outDir: string, release: Release, signing: Signing) {
  const run = (program: string, ...args: string[]) => systemTools.run(program, args);
  await run(process.execPath, releaseTool('check-entitlements.ts'), entitlements);
  const files: string[] = [];
  for (const arch of ['x64', 'arm64'] as const) {
    const folder = join(outDir, `mac-${arch}`);
    const bundle = join(folder, `${PRODUCT}.app`);
    const project = join(outDir, `libraries-${arch}`);
    await fillBundle(bundle, release, await fetchBinaries(project, { platform: 'darwin', arch }));
    rmSync(project, { recursive: true, force: true });

    // From the inside out: the bundle's signature seals those of its binaries.
    const binaries = globSync('Contents/Resources/{bin/node,**/*.node}', { cwd: bundle });
    const options = ['--force', '--options', 'runtime', '--entitlements', entitlements];
    for (const path of [...binaries.map((file) => join(bundle, file)), bundle]) {
      await run('/usr/bin/codesign', ...options, '--sign', signing.identity ?? '-', path);
    }

    const zip = archiveName(PRODUCT, release.version, { platform: 'darwin', arch });
    const dmg = `${PRODUCT}-${release.version}${arch === 'arm64' ? '-arm64' : ''}.dmg`;
    await run('/usr/bin/ditto', '-c', '-k', '--keepParent', bundle, join(outDir, zip));
    symlinkSync('/Applications', join(folder, 'Applications'));
    const image = join(outDir, dmg);
    await run('/usr/bin/hdiutil', 'create', '-volname', PRODUCT, '-srcfolder', folder, image);
    if (signing.notaryProfile) {
      const retry = [releaseTool('retry-transient-notary-command.ts'), '--label', 'notarytool'];
      const submit = ['submit', image, '--wait', '--keychain-profile', signing.notaryProfile];
      await run(process.execPath, ...retry, '--', 'xcrun', 'notarytool', ...submit);
      await run('xcrun', 'stapler', 'staple', image);
    }
    files.push(zip, dmg);
  }
  // Last, because stapling changes the digests.
  await writeFeed(outDir, 'darwin', release.version, files);
}

async function fillBundle(bundle: string, release: Release, binaries: Binaries): Promise<void> {
  const contents = join(bundle, 'Contents');
  mkdirSync(contents, { recursive: true });
  await fillProgramFolder(join(contents, 'Resources'), release, binaries);
  copyLauncher('mac-executable', join(contents, 'MacOS', PRODUCT));
  copyLauncher('mac-update-helper', join(bundle, SHIPIT_PATH));
  const entries = Object.entries({
    CFBundleName: PRODUCT,
    CFBundleExecutable: PRODUCT,
    CFBundleIdentifier: BUNDLE_ID,
    CFBundlePackageType: 'APPL',
    CFBundleVersion: release.version,
    CFBundleShortVersionString: release.version,
    CFBundleDevelopmentRegion: 'en',
    // The Dock has the browser's icon. Without this, ours would bounce there, waiting for a window.
    LSUIElement: '1',
    ...mapValues(usedDevices, ([name]) => `Apps use ${name} only after you have allowed it.`),
  }).map(([key, value]) => `<key>${key}</key><string>${value}</string>\n`);
  writeFileSync(
    join(contents, 'Info.plist'),
    `<?xml version="1.0" encoding="UTF-8"?>\n<plist version="1.0"><dict>\n${entries.join('')}</dict></plist>\n`,
  );
  const chinese = mapValues(usedDevices, ([, name]) => `应用只有在你允许后才会使用${name}。`);
  const translations = join(contents, 'Resources', 'zh-Hans.lproj');
  mkdirSync(translations);
  writeFileSync(
    join(translations, 'InfoPlist.strings'),
    Object.entries(chinese)
      .map(([key, text]) => `${key} = "${text}";\n`)
      .join(''),
  );
}

const mapValues = <T>(record: Readonly<Record<string, T>>, change: (value: T) => string) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
