import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, relative } from 'node:path';
import { createDocumentTools } from '@kivostrell/kivoagent/tools/documents';
import {
  listFolder,
  readForEdit,
  replaceText,
  searchPath,
  showFile,
} from '@kivostrell/kivoagent/tools/file-operations';
import { findFiles, globMatcher } from '@kivostrell/kivoagent/tools/file-search';
import { defineTool, failed } from '@kivostrell/kivoagent/tools/tool';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { z } from 'zod';
import type { AgentCall, AgentTool } from './tool.ts';

export const readTool: AgentTool = defineTool({
  name: 'Read',
  description: 'Reads a text file or looks at an image.',
  phase: 'reading',
  input: z.object({
    file_path: z.string(),
    offset: z.int().min(0).optional().describe('The first line to read, from 1.'),
    limit: z.int().min(1).optional().describe('How many lines.'),
  }),
  run: ({ file_path, offset, limit }, { workspace }) =>
    showFile(workspace.readable(file_path), file_path, { offset: offset || 1, limit }),
});

export const documentTools = createDocumentTools<AgentCall>(async (path, { workspace }) =>
  workspace.readable(path),
);

export const listTool: AgentTool = defineTool({
  name: 'LS',
  description: 'Lists the files of a folder and of its subfolders.',
  phase: 'reading',
  input: z.object({ path: z.string().default('.') }),
  run: ({ path }, { workspace }) => listFolder(workspace.readable(path), path),
});

export const globTool: AgentTool = defineTool({
  name: 'Glob',
  description: 'Finds files by name.',
  phase: 'reading',
  input: z.object({
    pattern: z.string().min(1).describe('Relative to `path`, for example "**/*.html".'),
    path: z.string().default('.'),
  }),
  async run({ pattern, path }, { workspace }) {
    const search = { limit: 500, matches: globMatcher(pattern) };
    const { files, isComplete } = await findFiles(workspace.readable(path), search);
    const lines = [...files.map((file) => file.path), ...(isComplete ? [] : ['… and more'])];
    return lines.join('\n') || 'Nothing matches.';
  },
});

export const grepTool: AgentTool = defineTool({
  name: 'Grep',
  description: 'Finds the lines of text files that match a pattern.',
  phase: 'reading',
  input: z.object({
    pattern: z.string().min(1).describe('A regular expression, matched in any letter case.'),
    path: z.string().default('.'),
    glob: z.string().optional().describe('Only files like this, for example "*.js".'),
  }),
  run: ({ pattern, path, glob }, { workspace, signal }) =>
    searchPath(workspace.readable(path), pattern, glob, signal),
});

export const writeTool: AgentTool = defineTool({
  name: 'Write',
  description:
    'Writes a whole file and creates its folders. Write a very long file in parts: the first as usual, the others with `append`.',
  phase: 'writing',
  input: z.object({
    file_path: z.string(),
    content: z.string(),
    append: z.boolean().default(false).describe('Keeps the file and adds the content at its end.'),
  }),
  async run({ file_path, content, append }, call) {
    const start = append ? await readText(file_path, call) : '';
    return save(file_path, start + content, call);
  },
});

const replacement = z.object({
  old_string: z.string().min(1),
  new_string: z.string(),
  replace_all: z.boolean().default(false),
});

export const editTool: AgentTool = defineTool({
  name: 'Edit',
  description:
    'Replaces a piece of a file. `old_string` must occur exactly as given, and only once unless `replace_all` is set.',
  phase: 'editing',
  input: z.object({ file_path: z.string(), ...replacement.shape }),
  run: ({ file_path, ...edit }, call) => applyEdits(file_path, [edit], call),
});

export const multiEditTool: AgentTool = defineTool({
  name: 'MultiEdit',
  description: 'Applies several edits to one file, in order. If one fails, none is applied.',
  phase: 'editing',
  input: z.object({ file_path: z.string(), edits: z.array(replacement).min(1) }),
  run: ({ file_path, edits }, call) => applyEdits(file_path, edits, call),
});

async function applyEdits(path: string, edits: z.infer<typeof replacement>[], call: AgentCall) {
  let text = await readText(path, call);
  for (const [index, edit] of edits.entries()) {
    const next = replaceText(text, edit.old_string, edit.new_string, edit.replace_all);
    if (typeof next !== 'string') {
      return edits.length === 1
        ? next
        : failed(`Edit ${index + 1}: ${next.content} Nothing was changed.`);
    }
    text = next;
  }
  return save(path, text, call);
}

async function readText(path: string, { workspace }: AgentCall): Promise<string> {
  const text = await readForEdit(workspace.writable(path), path);
  if (typeof text === 'string') return text;
  throw new Error(text.content);
}

async function save(path: string, text: string, { workspace, signal }: AgentCall) {
  const absolute = workspace.writable(path);
  signal.throwIfAborted();
  const verb = existsSync(absolute) ? 'Wrote' : 'Created';
  await mkdir(dirname(absolute), { recursive: true });
  await atomicWrite(absolute, text);
  return `${verb} ${relative(workspace.root, absolute)}, ${Buffer.byteLength(text)} bytes.`;
}
