// A patch that changes several files of an app at once, against the app's revision counter.
import { isRecord, isText } from '../records.ts';

export type FilePatch = { path: string } & (
  | { mode: 'delete' }
  | { mode: 'full_replace'; content: string }
  /** `search` must occur exactly once. */
  | { mode: 'search_replace'; search: string; replace: string }
);

export interface EditPatchV2 {
  /** The app's revision, in decimal. */
  base_revision: string;
  patches: FilePatch[];
  ai_summary?: string;
}

interface FilePatchIssue {
  type: 'revision_mismatch' | 'invalid_patch' | 'file_not_found';
  message: string;
  path?: string;
}

type Files = ReadonlyMap<string, string>;

/** `files` holds the text of each patched file that exists. */
export function validateEditPatchV2(
  { base_revision, patches }: EditPatchV2,
  revision: string,
  files: Files,
): FilePatchIssue[] {
  if (base_revision !== revision) {
    const message = `base_revision "${base_revision}" does not match the app's revision "${revision}"`;
    return [{ type: 'revision_mismatch', message }];
  }
  return patches.flatMap((patch, index): FilePatchIssue[] => {
    const path = isRecord(patch) && isText(patch.path) ? patch.path : undefined;
    if (!path || !hasFieldsOfMode(patch)) {
      const message = `patches[${index}] needs a path, a known mode and that mode's fields`;
      return [{ type: 'invalid_patch', message, path }];
    }
    const isMissing = patch.mode === 'search_replace' && !files.has(path);
    return isMissing ? [{ type: 'file_not_found', message: `${path} does not exist`, path }] : [];
  });
}

function hasFieldsOfMode(patch: FilePatch): boolean {
  if (patch.mode === 'full_replace') return typeof patch.content === 'string';
  if (patch.mode === 'search_replace') {
    return isText(patch.search) && typeof patch.replace === 'string';
  }
  return patch.mode === 'delete';
}

/** Each entry sees the result of the previous ones. Throws if one cannot be applied. */
export function applyEditPatchV2(
  { patches }: EditPatchV2,
  files: Files,
): { nextFiles: Map<string, string>; deletedPaths: string[] } {
  const nextFiles = new Map<string, string>();
  const deleted = new Set<string>();
  for (const patch of patches) {
    const { path } = patch;
    if (patch.mode === 'delete') {
      nextFiles.delete(path);
      deleted.add(path);
    } else if (patch.mode === 'full_replace') {
      nextFiles.set(path, patch.content);
      deleted.delete(path);
    } else {
      const text = deleted.has(path) ? '' : (nextFiles.get(path) ?? files.get(path) ?? '');
      const pieces = text.split(patch.search);
      if (pieces.length !== 2) {
        throw new Error(`the search text occurs ${pieces.length - 1} times in ${path}, not once`);
      }
      nextFiles.set(path, pieces.join(patch.replace));
    }
  }
  return { nextFiles, deletedPaths: [...deleted] };
}
