import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { attempt, MAX_ITEMS_PER_SECTION } from './values.ts';

export interface CoreFilePaths {
  systemPromptPath: string;
  uploadedCoreFilesDir: string;
}

const maxContentBytes = 300 * 1024;

export function buildCoreFilesSummary(paths: CoreFilePaths, locale: Locale) {
  const persona = {
    id: 'soul',
    name: basename(paths.systemPromptPath),
    description: {
      en: "The default template of the agent's personality.",
      zh: 'KivoAgent 的默认人格模板。',
    },
    filePath: paths.systemPromptPath,
  };
  const files = [persona, ...listUploadedFiles(paths.uploadedCoreFilesDir)].map((file) => ({
    ...file,
    description: file.description[locale],
    label: file.name,
    sourcePath: file.filePath,
    ...(attempt(() => readCoreFile(file.filePath)) ?? unavailable),
  }));
  return { available: files.every(({ available }) => available), files };
}

const unavailable = { available: false, content: '', sizeBytes: null, truncated: false };

function listUploadedFiles(folder: string) {
  return (attempt(() => readdirSync(folder, { withFileTypes: true })) ?? [])
    .filter((entry) => entry.isFile() && !entry.name.startsWith('.'))
    .slice(0, MAX_ITEMS_PER_SECTION)
    .map(({ name }) => ({
      id: `uploaded-${name}`,
      name,
      description: {
        en: 'A core file that you uploaded. The agent can read it.',
        zh: '用户上传的核心文件，可被 KivoAgent 文件能力读取。',
      },
      filePath: join(folder, name),
      uploaded: true,
    }));
}

function readCoreFile(path: string) {
  const { size, mtime } = statSync(path);
  return {
    available: true,
    // The decoder holds back a character that the cut has split.
    content: new StringDecoder().write(readFileSync(path).subarray(0, maxContentBytes)),
    sizeBytes: size,
    size,
    mtime: mtime.toISOString().slice(0, 10),
    truncated: size > maxContentBytes,
  };
}
