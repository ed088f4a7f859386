// Downloads the phone tools into `native-bin`. FETCH_ALL_PLATFORMS=1 fetches them for every platform.
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { messageOf } from '../contracts/message-of.ts';
import {
  currentPlatformKey,
  NATIVE_BIN_ROOT,
  PLATFORM_KEYS,
  type PlatformKey,
} from '../main/device/native-bin/resolve-binary.ts';
import { computeFileSha256, downloadFile } from '../main/host-process/managed/download.ts';

interface Artefact {
  label: string;
  url: string;
  /** Nothing is unpacked until a developer has replaced the placeholder with the real digest. */
  sha256: string;
  unpack: 'zip' | 'tar.gz' | 'none';
  keep: { from: string; to: string; mode: number }[];
}

const program = (from: string) => ({ from, to: basename(from), mode: 0o755 });
const log = (text: string) => console.log(`[fetch:native] ${text}`);

function adbArtefact(key: PlatformKey): Artefact {
  const os = key === 'win32-x64' ? 'windows' : key.split('-')[0];
  const files = os === 'windows' ? ['adb.exe', 'AdbWinApi.dll', 'AdbWinUsbApi.dll'] : ['adb'];
  return {
    label: `platform-tools (${os})`,
    url: `https://dl.google.com/android/repository/platform-tools-latest-${os}.zip`,
    sha256: `PLACEHOLDER_SHA256_ADB_${key.toUpperCase()}`,
    unpack: 'zip',
    keep: files.map((file) => program(`platform-tools/${file}`)),
  };
}

export const scrcpyArtefact = (): Artefact => ({
  label: 'scrcpy-server v2.4',
  url: 'https://github.com/Genymobile/scrcpy/releases/download/v2.4/scrcpy-server-v2.4',
  sha256: 'PLACEHOLDER_SHA256_SCRCPY_SERVER',
  unpack: 'none',
  keep: [{ from: '.single', to: 'scrcpy-server.jar', mode: 0o644 }],
});

function libimdArtefact(key: PlatformKey): Artefact {
  if (key === 'win32-x64') {
    const libraries = ['imobiledevice.dll', 'plist.dll'].map((from) => ({
      from,
      to: `libimobiledevice/${from}`,
      mode: 0o644,
    }));
    return {
      label: 'libimobiledevice-win32',
      url: 'https://github.com/libimobiledevice-win32/imobiledevice-net/releases/latest/download/libimobiledevice.1.3.0-r1122-win-x64.zip',
      sha256: 'PLACEHOLDER_SHA256_LIBIMD_WIN32',
      unpack: 'zip',
      keep: [program('idevice_id.exe'), program('ideviceinfo.exe'), ...libraries],
    };
  }
  return {
    label: `libimobiledevice (${key})`,
    url: `https://github.com/libimobiledevice/libimobiledevice/releases/download/1.3.0/libimobiledevice-${key}.tar.gz`,
    sha256: `PLACEHOLDER_SHA256_LIBIMD_${key.toUpperCase()}`,
    unpack: 'tar.gz',
    keep: [
      program('bin/idevice_id'),
      program('bin/ideviceinfo'),
      { from: 'lib', to: 'libimobiledevice', mode: 0o644 },
    ],
  };
}

/** False if the artefact has no pin yet. */
export async function processArtefact(
  artefact: Artefact,
  key: PlatformKey,
  root = NATIVE_BIN_ROOT,
): Promise<boolean> {
  const { label, url, sha256, keep } = artefact;
  if (keep.every(({ to }) => existsSync(join(root, key, to)))) {
    log(`SKIP ${label} (${key}) — all outputs already present`);
    return true;
  }
  const cached = join(root, '.cache', `${key}__${basename(url)}`);
  log(existsSync(cached) ? `reuse cached ${cached}` : `download ${label} → ${cached}`);
  if (!existsSync(cached)) {
    // A download that breaks off must not be cached, or its digest would be offered as the pin.
    mkdirSync(dirname(cached), { recursive: true });
    await downloadFile(url, `${cached}.part`);
    renameSync(`${cached}.part`, cached);
  }
  const digest = await computeFileSha256(cached);
  if (sha256.startsWith('PLACEHOLDER_')) {
    console.error(
      `\n[fetch:native] ⛔ sha256 pin missing for ${label}\n  got: ${digest}\n  pin this value into scripts/fetch-native.ts and commit.\n`,
    );
    return false;
  }
  if (digest !== sha256)
    throw new Error(`SHA256 mismatch for ${label}\n  expected: ${sha256}\n  got:      ${digest}`);
  const unpacked = unpack(cached, artefact.unpack);
  for (const { from, to, mode } of keep) {
    const target = join(root, key, to);
    cpSync(join(unpacked, from), target, { recursive: true, verbatimSymlinks: true });
    if (statSync(target).isFile()) chmodSync(target, mode);
  }
  log(`OK   ${label} (${key})`);
  return true;
}

function unpack(file: string, format: Artefact['unpack']): string {
  const folder = `${file}.unpacked`;
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  if (format === 'zip') execFileSync('unzip', ['-oq', file, '-d', folder]);
  else if (format === 'tar.gz') execFileSync('tar', ['-xzf', file, '-C', folder]);
  else copyFileSync(file, join(folder, '.single'));
  return folder;
}

async function fetchNative(): Promise<void> {
  for (const key of process.env.FETCH_ALL_PLATFORMS === '1'
    ? PLATFORM_KEYS
    : [currentPlatformKey()]) {
    if (!key) throw new Error(`Unsupported platform ${process.platform}-${process.arch}`);
    console.log(`\n=== native-bin target: ${key} ===`);
    for (const artefact of [adbArtefact(key), scrcpyArtefact(), libimdArtefact(key)]) {
      if (!(await processArtefact(artefact, key))) process.exitCode = 2;
    }
  }
  console.log('\n[fetch:native] done.');
}

if (import.meta.main) {
  await fetchNative().catch((error) => {
    console.error(`[fetch:native] FAILED: ${messageOf(error)}`);
    process.exitCode = 1;
  });
}
