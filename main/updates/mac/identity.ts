// macOS replaces a bundle in place only by one with the same signing team and bundle identifier.
import { join } from 'node:path';
import type { UpdateInfo } from '@kivostrell/desktop-runtime/updates/feed';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import type { ManualMigrationState } from '../../../contracts/ipc/desktop-update.ts';
import { getAppBundlePath } from '../installation.ts';

export type IdentityConflict = Pick<
  ManualMigrationState,
  'reason' | 'currentTeamId' | 'targetTeamId'
>;

interface Identity {
  teamId?: string | undefined;
  bundleId?: string | undefined;
}

/** A non-empty text field of a feed entry or of its metadata. */
export function readField(record: unknown, name: string): string | undefined {
  const value = (record as Record<string, unknown> | undefined)?.[name];
  return typeof value === 'string' && value ? value : undefined;
}

export async function readPlistValue(plist: string, key: string): Promise<string | undefined> {
  const limits = { timeoutMs: 1000, maxOutputBytes: 128 * 1024 };
  return systemTools.run('/usr/libexec/PlistBuddy', ['-c', `Print :${key}`, plist], limits).then(
    ({ stdout }) => stdout.trim() || undefined,
    () => undefined,
  );
}

export const readBundleValue = (bundle: string, key: string) =>
  readPlistValue(join(bundle, 'Contents', 'Info.plist'), key);

/** What the feed alone shows. An entry that declares nothing passes. */
export async function findDeclaredConflict(info: UpdateInfo) {
  const conflict = compare(await readIdentity(getAppBundlePath()), readDeclared(info));
  return conflict?.reason === 'signature-unverified' ? undefined : conflict;
}

/** The team that the feed declares must match, and so must the one that really signed the update. */
export async function findIdentityConflict(info: UpdateInfo, updateBundle: string) {
  const [running, update] = await Promise.all([
    readIdentity(getAppBundlePath()),
    readIdentity(updateBundle),
  ]);
  const teamId = readDeclared(info).teamId ?? update.teamId;
  return compare(running, { ...update, teamId }) ?? compare(running, update);
}

function compare(running: Identity, target: Identity): IdentityConflict | undefined {
  const teams = { currentTeamId: running.teamId, targetTeamId: target.teamId };
  if (running.bundleId && target.bundleId && running.bundleId !== target.bundleId) {
    return { reason: 'bundle-id-changed', ...teams };
  }
  if (!running.teamId || !target.teamId) return { reason: 'signature-unverified', ...teams };
  return running.teamId === target.teamId ? undefined : { reason: 'team-id-changed', ...teams };
}

function readDeclared(info: UpdateInfo): Identity {
  const read = (name: string) => readField(info, name) ?? readField(info.metadata, name);
  return { teamId: read('targetTeamId'), bundleId: read('targetBundleId') };
}

async function readIdentity(bundle: string | null): Promise<Identity> {
  if (!bundle) return {};
  const [teamId, bundleId] = await Promise.all([
    readTeamId(bundle).catch(() => undefined),
    readBundleValue(bundle, 'CFBundleIdentifier'),
  ]);
  return { teamId, bundleId };
}

async function readTeamId(bundle: string): Promise<string | undefined> {
  const codesign = (...args: string[]) =>
    systemTools.run('/usr/bin/codesign', [...args, bundle], { timeoutMs: 60_000 });
  // Any bundle can display a team; only a valid certificate chain proves it.
  await codesign('--verify', '--deep', '--strict', '-R=anchor apple generic');
  return /^TeamIdentifier=(\w+)$/m.exec((await codesign('--display', '--verbose=2')).stderr)?.[1];
}
