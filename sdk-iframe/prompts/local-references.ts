// The files and folders that a user attached to a request, or named in its text.
import { realpathSync, statSync } from 'node:fs';
import { dirname, isAbsolute, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DOCUMENT_TOOLS } from '@kivostrell/kivoagent/documents/readers';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { expandHome } from '@kivostrell/node-kit/user-folders';
import {
  extractLocalPathCandidates,
  trimPathMarks,
} from '../../contracts/authoring/local-paths.ts';
import { MAX_ATTACHMENTS } from '../../contracts/authoring/run-request.ts';
import { isText } from '../../contracts/records.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

export interface LocalReference {
  /** Absolute, with links resolved. */
  path: string;
  type: 'file' | 'directory';
  size: number | null;
  /** It belongs to an earlier request, which has been delivered. */
  isEarlier?: true;
}

export function collectLocalReferences(request: {
  prompt: string;
  localPaths?: unknown;
  ignoresPromptPaths?: unknown;
}) {
  const attached = Array.isArray(request.localPaths) ? request.localPaths.filter(isText) : [];
  const named =
    request.ignoresPromptPaths === true ? [] : extractLocalPathCandidates(request.prompt);
  const references = new Map<string, LocalReference>();
  for (const raw of [...attached, ...named]) {
    if (references.size === MAX_ATTACHMENTS) break;
    // A name may really end in a bracket, as in "photos (2)". Chinese goes on without a space.
    const [upToMark = ''] = raw.split(/[，。；：、！？）】]/);
    const readings = [raw, trimPathMarks(raw), upToMark];
    const reference = readings.map(resolveReference).find((found) => found !== undefined);
    if (reference) references.set(reference.path, reference);
  }
  return [...references.values()];
}

function resolveReference(text: string): LocalReference | undefined {
  try {
    const named = text.startsWith('file://') ? fileURLToPath(text) : expandHome(text);
    if (!isAbsolute(named)) return undefined;
    const path = realpathSync(named);
    const stats = statSync(path);
    if (stats.isFile()) return { path, type: 'file', size: stats.size };
    return stats.isDirectory() ? { path, type: 'directory', size: null } : undefined;
  } catch {
    return undefined;
  }
}

const attachmentTexts = defineTexts({
  instruction: {
    en: 'The user has attached {count} files or folders, which you can read already. Read them before you start: text, code and images with Read, documents with the tool for their kind ({documentTools}), folders with LS. An image usually shows how the app should look. If a format cannot be read, tell the user and do not guess:',
    zh: '用户附带了 {count} 个文件或目录，你已经可以读取它们。动手之前先读：文本、代码和图片用 Read，文档用对应格式的工具（{documentTools}），目录用 LS；图片通常是界面或设计参考。读不了的格式要告诉用户，不要猜测内容：',
  },
  earlier: {
    en: 'The user attached these to earlier requests. Read them only if this request is about them:',
    zh: '以下是用户在之前的请求中附带的。只有这次的请求与它们有关时才去读：',
  },
  directory: { en: '{path} (folder)', zh: '{path}（目录）' },
  file: { en: '{path} (file)', zh: '{path}（文件）' },
});

/** Appended to a goal, since the orchestrator gets nothing but that text. */
export function buildAttachmentNote(
  references: readonly LocalReference[],
  base: string,
  locale: Locale,
): string {
  const t = createTranslator({ note: attachmentTexts }, () => locale);
  const describe = ({ path, type }: LocalReference) => {
    const shown = (isWithin(base, path) && relative(base, path)) || path;
    return `- ${t(`note.${type}`, { path: shown })}`;
  };
  const earlier = references.filter(({ isEarlier }) => isEarlier);
  const attached = references.filter(({ isEarlier }) => !isEarlier);
  const { length: count } = attached;
  const documentTools = DOCUMENT_TOOLS.join(', ');
  return [
    ...(attached.length > 0 ? ['\n', t('note.instruction', { count, documentTools })] : []),
    ...attached.map(describe),
    ...(earlier.length > 0 ? ['\n', t('note.earlier')] : []),
    ...earlier.map(describe),
  ].join('\n');
}

/** The folders that an agent may read beside its workspace. */
export function getAdditionalDirectories(
  productRoot: string,
  references: readonly LocalReference[],
  installedApp?: { appDir: string } | null,
): string[] {
  const candidates = [productRoot, installedApp?.appDir, ...references.map(({ path }) => path)];
  const folders = candidates.filter(isText).flatMap((candidate) => {
    const found = resolveReference(candidate);
    if (!found) return [];
    return found.type === 'directory' ? found.path : dirname(found.path);
  });
  return [...new Set(folders)];
}
