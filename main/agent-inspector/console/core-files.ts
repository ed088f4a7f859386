import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { attempt, MAX_ITEMS_PER_SECTION } from './values.ts';

export interface CoreFileRoots {
  projectRoot?: string;
  hubRoot?: string;
  uploadedCoreFilesDir?: string;
}

const maxContentBytes = 300 * 1024;

const fixedFiles = [
  [
    'claude',
    'projectRoot',
    '',
    'CLAUDE.md',
    {
      en: "KivoStrell's rules and handbook for working together.",
      zh: 'KivoStrell 的协作宪法和工作手册。',
    },
  ],
  [
    'agents',
    'projectRoot',
    '',
    'AGENTS.md',
    {
      en: 'The introduction to the project for coding agents.',
      zh: '给 Codex 等 agent 读取的项目入口说明。',
    },
  ],
  [
    'soul',
    'projectRoot',
    'packages/kivoagent/src/templates',
    'SOUL.md',
    { en: "The default template of the agent's personality.", zh: 'KivoAgent 的默认人格模板。' },
  ],
  [
    'core-memory',
    'hubRoot',
    'workspace/kivoagent',
    'CORE_MEMORY.md',
    {
      en: "The agent's long-term core memory and main decisions.",
      zh: 'KivoAgent 的长期核心记忆和顶层决策。',
    },
  ],
] as const;

export function buildCoreFilesSummary(roots: CoreFileRoots, locale: Locale) {
  const fixed = fixedFiles.map(([id, rootName, folder, name, description]) => {
    const root = roots[rootName];
    return { id, name, description, filePath: root ? join(root, folder, name) : '' };
  });
  const files = [...fixed, ...listUploadedFiles(roots.uploadedCoreFilesDir)].map((file) => ({
    ...file,
    description: file.description[locale],
    label: file.name,
    sourcePath: file.filePath,
    ...(attempt(() => readCoreFile(file.filePath)) ?? unavailable),
  }));
  return { available: files.every(({ available }) => available), files };
}

const unavailable = { available: false, content: '', sizeBytes: null, truncated: false };

function listUploadedFiles(folder = '') {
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
