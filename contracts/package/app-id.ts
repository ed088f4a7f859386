import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';

const reverseDnsPattern = /^[a-z][a-z0-9-]{2,63}(?:\.[a-z][a-z0-9-]{2,63}){1,3}$/;

/** The form of an installed app's id, such as "app.local.pomodoro". */
export function isReverseDnsAppId(id: string): boolean {
  return reverseDnsPattern.test(id);
}

/** The id under which a package is installed: "browser" becomes "app.local.browser". */
export function normalizeV2IdToV1AppId(id: string): string {
  if (isReverseDnsAppId(id)) return id;
  const lowerCase = id.toLowerCase();
  if (isReverseDnsAppId(`app.local.${lowerCase}`)) return `app.local.${lowerCase}`;
  // Replacing characters loses information, so a hash keeps ids such as "日记" and "笔记" apart.
  const slug = lowerCase.replace(/[^a-z0-9]+/g, '-').replace(/^[^a-z]+|-$/g, '');
  const hash = bytesToHex(sha256(utf8ToBytes(lowerCase))).slice(0, 8);
  return `app.local.${slug.slice(0, 55) || 'app'}-${hash}`;
}

/** The id for a single-file package: its own, unless another id could get the same folder name. */
export function toFolderSafeAppId(id: string): string {
  // "App.Local.Notes" and "app_local_notes" would share the folders of "app.local.notes".
  const sharesFolders = isReverseDnsAppId(id.toLowerCase().replaceAll('_', '.'));
  const isSafe = /^[\w.-]+$/.test(id) && (isReverseDnsAppId(id) || !sharesFolders);
  return isSafe ? id : normalizeV2IdToV1AppId(id);
}

/** The id under which an authoring run installs its app: "APP-P110" becomes "app.local.app-p110". */
export function toReverseDnsAppId(id: string): string | null {
  if (id.trim() === '') return null;
  if (isReverseDnsAppId(id)) return id;
  const slug = id
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .replace(/^(?![a-z])/, 'a');
  return `app.local.${slug.length < 3 ? `${slug}-app` : slug.slice(0, 64).replace(/-$/, '')}`;
}

/** Where an app keeps its own files, relative to the user data folder. */
export function appFilesPath(appId: string): string {
  return `app-data/${appId.replace(/[^A-Za-z0-9_-]/g, '_')}/files`;
}
