// The file commands of the Bash tool. Each checks all its paths before it changes anything.
import { lstatSync, statSync } from 'node:fs';
import * as fs from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { showFile } from '@kivostrell/kivoagent/tools/file-operations';
import type { AgentCall } from './tool.ts';

export async function ls(args: string[], { workspace }: AgentCall): Promise<string> {
  const { flags, paths } = split(args, 0);
  const lines: string[] = [];
  for (const path of paths.length > 0 ? paths : ['.']) {
    const absolute = workspace.readable(path);
    if (!statSync(absolute).isDirectory()) {
      lines.push(path);
      continue;
    }
    if (paths.length > 1) lines.push(`${path}:`);
    for (const entry of await fs.readdir(absolute, { withFileTypes: true })) {
      if (entry.name.startsWith('.') && !/a/i.test(flags)) continue;
      lines.push(entry.isDirectory() ? `${entry.name}/` : entry.name);
    }
  }
  return lines.join('\n') || '(empty)';
}

export async function cat(args: string[], { workspace }: AgentCall): Promise<string> {
  const texts: string[] = [];
  for (const path of split(args, 1).paths) {
    const shown = await showFile(workspace.readable(path), path);
    if (typeof shown !== 'string' && shown.isError) throw new Error(shown.content);
    texts.push(typeof shown === 'string' ? shown : shown.content);
  }
  return texts.join('\n');
}

export async function mkdir(args: string[], { workspace }: AgentCall): Promise<string> {
  const folders = split(args, 1).paths.map((path) => workspace.writable(path));
  for (const folder of folders) await fs.mkdir(folder, { recursive: true });
  return '';
}

export async function rm(args: string[], { workspace }: AgentCall): Promise<string> {
  const { flags, paths } = split(args, 1);
  const options = { recursive: /r/i.test(flags), force: flags.includes('f') };
  for (const path of paths.map((one) => workspace.writable(one))) await fs.rm(path, options);
  return '';
}

export async function mv(args: string[], { workspace }: AgentCall): Promise<string> {
  const moves = pairsOf(split(args, 2).paths, workspace).map(
    ([from, to]) => [workspace.writable(from), workspace.writable(to)] as const,
  );
  for (const [from, to] of moves) await fs.rename(from, to);
  return '';
}

export async function cp(args: string[], { workspace }: AgentCall): Promise<string> {
  const { flags, paths } = split(args, 2);
  const recursive = /[ra]/i.test(flags);
  for (const [from, to] of pairsOf(paths, workspace)) {
    const source = await fs.realpath(workspace.readable(from));
    // Inside a folder, links and dot entries are left out, and every destination is checked.
    const filter = (path: string, destination: string) => {
      const isHidden = `${sep}${relative(source, path)}`.includes(`${sep}.`);
      if (isHidden || lstatSync(path).isSymbolicLink()) return false;
      if (destination !== workspace.root) workspace.writable(destination);
      return true;
    };
    await fs.cp(source, workspace.readable(to), { recursive, filter });
  }
  return '';
}

/** Pairs each source with its destination, which lies inside the last path if that is a folder. */
function pairsOf(paths: string[], workspace: AgentCall['workspace']): [string, string][] {
  const sources = paths.slice(0, -1);
  const target = workspace.readable(paths.at(-1) ?? '');
  const isFolder = statSync(target, { throwIfNoEntry: false })?.isDirectory();
  if (!isFolder && sources.length > 1) throw new Error(`${paths.at(-1)} is not a folder.`);
  return sources.map((from) => [from, isFolder ? join(target, basename(from)) : target]);
}

function split(args: string[], minPaths: number) {
  const paths = args.filter((arg) => !arg.startsWith('-'));
  if (paths.length < minPaths) throw new Error('A path is missing.');
  const longNames: Record<string, string> = { '--recursive': 'r', '--force': 'f', '--all': 'a' };
  const flags = args.map((arg) =>
    /^-\w+$/.test(arg) ? arg : arg.startsWith('--') && longNames[arg],
  );
  return { flags: flags.filter(Boolean).join(''), paths };
}
