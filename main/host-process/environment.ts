// The environment of a program that an app starts.
import { delimiter, dirname, join } from 'node:path';
import { withoutModelKeys } from '../../contracts/engine/model-keys.ts';
import { getDotFolder } from '../core/paths.ts';
import { usualToolFolders } from '../core/search-path.ts';

interface EnvironmentRequest {
  manifest: Record<string, unknown> | undefined;
  profile: 'cli-default' | 'minimal';
  /** Goes first in PATH, so that a runtime's programs find each other. */
  binDir?: string | undefined;
  /** The app's own variables; they win. */
  env?: Record<string, string> | undefined;
}

const isWindows = process.platform === 'win32';
/** Without these, ordinary programs misbehave. */
const essentials = [
  ...['HOME', 'LANG', 'LC_ALL', 'TMPDIR', 'TZ'],
  ...['SystemRoot', 'ComSpec', 'PATHEXT', 'TEMP', 'TMP', 'USERPROFILE'],
];

export function composeEnvironment(request: EnvironmentRequest): NodeJS.ProcessEnv {
  const { manifest, profile, binDir, env } = request;
  const isIsolated = manifest?.env_policy === 'isolated';
  const allowed = isIsolated && Array.isArray(manifest.env_whitelist) ? manifest.env_whitelist : [];
  const names = [...essentials, ...allowed].map((name) => nameKey(String(name)));
  const inherited = Object.entries(withoutModelKeys(process.env)).filter(
    ([name]) => (profile === 'cli-default' && !isIsolated) || names.includes(nameKey(name)),
  );
  const folders = profile === 'cli-default' ? userToolFolders() : systemFolders();
  const path = ['PATH', [binDir ?? [], folders].flat().join(delimiter)] as const;
  const variables = [...inherited, path, ...Object.entries(env ?? {})];
  return Object.fromEntries(new Map(variables.map((one) => [nameKey(one[0]), one])).values());
}

/** PATH, then the usual install folders: a desktop started from a launcher has a short PATH. */
export function userToolFolders(): string[] {
  const own = [join(getDotFolder(), 'bin'), dirname(process.execPath)];
  const inherited = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return [...new Set([...inherited, ...usualToolFolders(), ...systemFolders(), ...own])];
}

const systemFolders = () =>
  isWindows ? [join(process.env.SystemRoot ?? 'C:\\Windows', 'System32')] : ['/usr/bin', '/bin'];

/** "Path" and "PATH" are one variable on Windows. */
const nameKey = (name: string) => (isWindows ? name.toUpperCase() : name);
