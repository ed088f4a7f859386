// Finds the phone tools that ship with the program. The system's PATH is never searched.
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

type NativeBinaryName = 'adb' | 'scrcpy-server' | 'idevice_id' | 'ideviceinfo' | 'libimobiledevice';

export const PLATFORM_KEYS = ['darwin-arm64', 'darwin-x64', 'win32-x64', 'linux-x64'] as const;
export type PlatformKey = (typeof PLATFORM_KEYS)[number];

/** At the top of the checkout, or of a packaged program's files. */
export const NATIVE_BIN_ROOT = fileURLToPath(new URL('../../../native-bin', import.meta.url));

const platform = `${process.platform}-${process.arch}`;
const warnedAbout = new Set<NativeBinaryName>();

export const currentPlatformKey = () => PLATFORM_KEYS.find((key) => key === platform);

export function resolveNativeBinary(name: NativeBinaryName): string | undefined {
  const key = currentPlatformKey();
  const override = process.env[`KIVOSTRELL_NATIVE_BIN_${name.toUpperCase().replaceAll('-', '_')}`];
  const candidates = key
    ? [override || [], join(NATIVE_BIN_ROOT, key, fileNameOf(name))].flat()
    : [];
  const found = candidates.find((path) => hasKind(path, name === 'libimobiledevice'));
  if (found || warnedAbout.has(name)) return found;
  warnedAbout.add(name);
  const tried = key ? candidates : [`unsupported platform ${platform}`];
  console.warn([`[native-bin] binary "${name}" not found; tried:`, ...tried].join('\n  '));
  return undefined;
}

function fileNameOf(name: NativeBinaryName): string {
  if (name === 'scrcpy-server') return `${name}.jar`;
  return name !== 'libimobiledevice' && process.platform === 'win32' ? `${name}.exe` : name;
}

function hasKind(path: string, isFolder: boolean): boolean {
  try {
    return isFolder ? statSync(path).isDirectory() : statSync(path).isFile();
  } catch {
    return false;
  }
}
