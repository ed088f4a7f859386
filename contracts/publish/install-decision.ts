import semver from 'semver';
import { isRecord, isText } from '../records.ts';
import type { Locale } from '../texts/translator.ts';

interface InstallIdentity {
  id: string;
  /** Names the app's family: copies of one app share it. */
  lineage: string;
  version: string;
}

type InstallActionDecision =
  | { action: 'install_new' }
  | { action: 'coexist'; suffix: Record<Locale, string>; new_app_id: string }
  | { action: 'upgrade'; auto: true; from: string; to: string }
  | { action: 'reinstall'; auto: true }
  | {
      action: 'downgrade';
      needs_user_confirm: true;
      from: string;
      to: string;
      reason: 'downgrade';
    };

/** How an incoming package relates to the app that is installed under its id. */
export function decideInstallAction(
  incoming: InstallIdentity,
  installed?: InstallIdentity,
): InstallActionDecision {
  if (!installed || installed.id !== incoming.id) return { action: 'install_new' };
  if (installed.lineage !== incoming.lineage) {
    const suffix = coexistingSuffix(incoming.lineage);
    return { action: 'coexist', suffix, new_app_id: coexistingId(incoming) };
  }
  const [from, to] = [installed.version, incoming.version];
  const order = semver.compare(readVersion(to), readVersion(from));
  if (order > 0) return { action: 'upgrade', auto: true, from, to };
  if (order === 0) return { action: 'reinstall', auto: true };
  return { action: 'downgrade', needs_user_confirm: true, from, to, reason: 'downgrade' };
}

// An invalid version counts as the lowest, so replacing a valid one with it needs confirmation.
function readVersion(version: string): string {
  return semver.valid(version) ?? semver.coerce(version)?.version ?? '0.0.0';
}

/** An app's names in every language, in lower case. They tell apart apps without a lineage. */
export const comparableNames = (...names: unknown[]): string[] =>
  names
    .flatMap((name) => (isRecord(name) ? Object.values(name) : [name]))
    .filter(isText)
    .map((name) => name.trim().toLowerCase());

/** Tells an app from one of the same name that comes from somebody else. */
export function coexistingSuffix(lineage: string): Record<Locale, string> {
  const source = lineage.slice(0, 8);
  return { en: ` (from ${source})`, zh: `（来源 ${source}）` };
}

/** The id plus a hash of the whole lineage, so that two unrelated apps never collide. */
export function coexistingId({ id, lineage }: Omit<InstallIdentity, 'version'>): string {
  let hash = 0xcbf29ce484222325n;
  for (const char of lineage) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(char.codePointAt(0) ?? 0)) * 0x100000001b3n);
  }
  return appendMark(id, `-${hash.toString(36)}`);
}

const markPattern = /-[0-9a-z]{8,13}$/;

/** Whether an app got its id because the given one was taken. */
export function isCoexistingId(appId: string, id: string): boolean {
  const mark = markPattern.exec(appId)?.[0];
  return mark !== undefined && appendMark(id, mark) === appId;
}

/**
 * The id that the app has where no other one has taken it. `isVersionOf` tells whether the app with an
 * id is known to be the same: the mark can also stand for a publisher, whom no package names.
 */
export function originalId(
  { id, lineage }: Omit<InstallIdentity, 'version'>,
  isVersionOf: (original: string) => boolean,
): string {
  const original = id.replace(markPattern, '');
  if (original === id) return id;
  const isMarked = coexistingId({ id: original, lineage }) === id;
  return isMarked || isVersionOf(original) ? original : id;
}

/** The name without what told the app from another one. */
export function originalName(name: string, lineage: string): string {
  const suffix = Object.values(coexistingSuffix(lineage)).find((one) => name.endsWith(one));
  return suffix ? name.slice(0, -suffix.length) : name;
}

function appendMark(id: string, mark: string): string {
  const lastPart = id.slice(id.lastIndexOf('.') + 1);
  return id.slice(0, id.length - lastPart.length) + lastPart.slice(0, 64 - mark.length) + mark;
}
