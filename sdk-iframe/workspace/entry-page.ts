import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { PLACEHOLDER_PAGE_TEXT } from '../../contracts/authoring/workspace.ts';
import { isText } from '../../contracts/records.ts';

/** Null if the page or the manifest that names it cannot be read. */
export function readStagedEntryHtml(cwd: string): string | null {
  try {
    const manifestPath = join(cwd, 'manifest.json');
    const { entry } = existsSync(manifestPath) && JSON.parse(readFileSync(manifestPath, 'utf8'));
    const path = join(cwd, isText(entry) ? entry : 'index.html');
    return isReallyWithin(cwd, path) ? readFileSync(path, 'utf8') : null;
  } catch {
    return null;
  }
}

/** Whether the page is still the one that a create prepare wrote. */
export const hasPlaceholderPage = (cwd: string): boolean =>
  readStagedEntryHtml(cwd)?.includes(PLACEHOLDER_PAGE_TEXT) ?? false;

/** Changes when the agent writes a draft's entry page. */
export function getEntryFingerprint(draftsRoot: string, appId: string) {
  if (!isSafeId(appId)) return null;
  const page = ['branch/index.html', 'index.html']
    .map((path) => join(draftsRoot, appId, path))
    .filter(existsSync)
    .map((path) => statSync(path))
    .find((stats) => stats.isFile());
  return page ? { mtimeMs: page.mtimeMs, size: page.size } : null;
}
