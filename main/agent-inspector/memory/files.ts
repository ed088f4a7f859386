// Lists and reads the engine's data folder for apps that may read the agent's memory.
import type { Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, relative, resolve } from 'node:path';
import { isReallyWithin, isWithin, resolveRealPath } from '@kivostrell/node-kit/path-containment';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import {
  getAppAgentsDir,
  getKivoAgentSessionDir,
  getKivoAgentWorkspaceDir,
  getRunDir,
} from '../../engine-bridge/engine-folders.ts';
import { getUploadsDir } from '../../engine-bridge/uploads/uploads.ts';
import { failure } from './replies.ts';

const LIST_HARD_LIMIT = 200;
const READ_MAX_BYTES = 2 ** 20;
const maxSubPathLength = 512;

export async function handleMemoryList(subPath: unknown) {
  try {
    const { path, facts } = await inspect(subPath);
    if (!facts.isDirectory()) return failure('subPath is not a directory');
    const all = await readdir(path, { withFileTypes: true }).catch(rethrowAs('readdir'));
    const entries = await Promise.all(all.slice(0, LIST_HARD_LIMIT).map(describeEntry));
    const truncated = all.length > LIST_HARD_LIMIT;
    return { ok: true as const, entries, truncated, root: getKivoAgentWorkspaceDir() };
  } catch (error) {
    return failure(messageOf(error));
  }
}

export async function handleMemoryRead(subPath: unknown) {
  try {
    const { path, facts } = await inspect(subPath);
    if (!facts.isFile()) return failure('subPath is not a regular file');
    if (facts.size > READ_MAX_BYTES) {
      return failure(`file too large (${facts.size} bytes, max ${READ_MAX_BYTES})`);
    }
    const file = await readFile(path).catch(rethrowAs('read'));
    const content = file.toString();
    return { ok: true as const, content, bytes: file.length, truncated: false, path: inRoot(path) };
  } catch (error) {
    return failure(messageOf(error));
  }
}

async function inspect(subPath: unknown) {
  const path = resolveMemoryInspectorPath(subPath);
  const facts = await stat(path).catch((error) => {
    if (error.code === 'ENOENT') throw new Error('subPath does not exist');
    return rethrowAs('stat')(error);
  });
  return { path, facts };
}

function resolveMemoryInspectorPath(subPath: unknown): string {
  if (typeof subPath !== 'string') throw new Error('subPath must be a string');
  if (subPath.length > maxSubPathLength) {
    throw new Error(`subPath too long (max ${maxSubPathLength} chars)`);
  }
  if (subPath.includes('\0')) throw new Error('subPath contains NUL byte');
  const root = getKivoAgentWorkspaceDir();
  const path = resolve(root, subPath);
  if (!isWithin(root, path)) throw new Error('subPath escapes memory inspector root');
  const real = realPathOf(path);
  if (!isWithin(realPathOf(root), real)) {
    throw new Error('subPath resolves outside memory inspector root via symlink');
  }
  const conversationFolders = [
    getKivoAgentSessionDir(),
    getAppAgentsDir(),
    // What the user has attached, and what the agent has written for the user.
    getUploadsDir(),
    getRunDir(MAIN_CHAT_APP_ID),
  ];
  if (conversationFolders.some((folder) => isReallyWithin(folder, real))) {
    throw new Error('subPath holds conversations, which apps cannot read');
  }
  return real;
}

async function describeEntry(entry: Dirent) {
  const path = join(entry.parentPath, entry.name);
  const facts = await stat(path).catch(() => undefined);
  return {
    name: entry.name,
    path: inRoot(path),
    type: entry.isDirectory() ? 'dir' : 'file',
    ...(facts?.isFile() && { size: facts.size }),
    ...(facts && { mtime: facts.mtime.toISOString() }),
  };
}

const inRoot = (real: string) => relative(realPathOf(getKivoAgentWorkspaceDir()), real);

function realPathOf(path: string): string {
  try {
    return resolveRealPath(path);
  } catch (error) {
    return rethrowAs('realpath')(error);
  }
}

const rethrowAs =
  (step: string) =>
  (error: unknown): never => {
    throw new Error(`${step} failed: ${messageOf(error)}`);
  };
