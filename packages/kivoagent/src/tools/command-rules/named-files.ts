// The files that a command or a script names, and the scripts among them that the run has just written.
import { globSync, readdirSync, readFileSync, type Stats, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { isBinary } from '@kivostrell/node-kit/decode-text';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { expandHome } from '@kivostrell/node-kit/user-folders';
import {
  commandBasename,
  isInterpreter,
  isListing,
  isShell,
  withoutWrappers,
} from './command-kinds.ts';
import { type SimpleCommand, scanCommands } from './shell-parser.ts';

const start = String.raw`(?:~|\$HOME|\$\{HOME\}|[A-Z]:)?[\\/]`;
/** Between quotes, a path can have blanks. */
const pathInText = new RegExp(
  String.raw`(?<=(["'\x60]))${start}[^"'\x60\n]+(?=\1)|${start}[\p{L}\p{N}_.\\/-]+`,
  'gu',
);

/** The user's files that a command or script names in full. */
export const homePathsIn = (text: string): string[] =>
  [...new Set(text.match(pathInText))]
    .flatMap((path) => matchesOf(expand(path)))
    .filter((path) => isReallyWithin(homedir(), path) && statOf(path)?.isFile());

/** The same as people write them. */
export const homeFilesIn = (text: string): string[] =>
  homePathsIn(text).map((path) => join('~', relative(homedir(), path)));

/** What stands between quotes, and could be a part of a path. */
export const partsIn = (script: string): string[] =>
  [...new Set(script.match(/(?<=(["'`]))[^"'`\n]{1,200}(?=\1)/g))].slice(0, 1000);

/** The user's files that a script names in parts, as in `Path.home() / 'Documents' / 'a.docx'`. */
export const joinedPathsIn = (script: string): string[] => joinPartsIn(script).files;

/** The same for folders. Without any, it may work on the whole home folder. */
export function joinedFoldersIn(script: string): string[] {
  const [home = '', ...below] = joinPartsIn(script).folders;
  return below.length > 0 ? below : [home];
}

function joinPartsIn(script: string) {
  const folders = new Set([homedir()]);
  const files = new Set<string>();
  for (const part of partsIn(script).map(expand)) {
    for (const path of [...folders].map((folder) => resolve(folder, part))) {
      const found = statOf(path);
      if (!found || !isReallyWithin(homedir(), path)) continue;
      if (found.isDirectory()) folders.add(path);
      if (found.isFile()) files.add(path);
    }
  }
  return { folders: [...folders], files: [...files] };
}

export interface NamedFile {
  word: string;
  path: string;
  /** The command runs it, as far as can be told. */
  isStarted: boolean;
  /** The line only says something about it, as `ls` does. */
  isListed: boolean;
}

const changesFolder = /^(cd|chdir|pushd|set-location|sl)$/;
/** Where the next command works. Undefined if this one changes no folder. */
export function folderAfter(program: string, args: string[], folder: string): string | undefined {
  if (!changesFolder.test(program)) return undefined;
  return resolve(folder, expand(args.find((arg) => !/^-./.test(arg)) ?? '~'));
}

/** All folders in which a line works. */
export function foldersOf(line: string, workdir: string): string[] {
  const folders = [workdir];
  for (const { words } of scanCommands(line)) {
    const [first = '', ...args] = withoutWrappers(words);
    const program = commandBasename(first).toLowerCase();
    const folder = folderAfter(program, args, folders.at(-1) ?? workdir);
    if (folder) folders.push(folder);
  }
  // Where a line only starts, its patterns stand for nothing. What follows a single `&` works there again.
  const leavesAtOnce =
    folders.length === 2 && /^\s*cd\s[^;|&()\n]*&&/.test(line) && !/[^&>]&(?!&)/.test(line);
  return leavesAtOnce && statOf(folders[1] ?? '')?.isDirectory() ? folders.slice(1) : folders;
}

/**
 * Whether a pattern can stand for a file whose name is an option, such as `--expression=1e sh a` for sed. A stranger's
 * archive can hold one.
 */
export const mayMatchOptions = (line: string, workdir: string): boolean =>
  /[*?]/.test(line) && foldersOf(line, workdir).some((cwd) => globSync('-*', { cwd }).length > 0);

/** The commands of a line, but for those that only say something about files, and to no other command. */
export function readingCommandsIn(line: string): SimpleCommand[] {
  const commands = scanCommands(line);
  if (/`|\$\(/.test(line)) return commands;
  const lastReader = commands.findLastIndex(({ isPiped, inputs }) => isPiped || inputs.length > 0);
  return commands.filter(({ words }, at) => {
    const [program = '', ...args] = withoutWrappers(words);
    const lists = isListing(program) && !args.some((arg) => /^-(exec|ok)/.test(arg));
    return !lists || at <= lastReader;
  });
}

/** The files that a command names. */
export function filesIn(line: string, workdir: string): NamedFile[] {
  const folders = foldersOf(line, workdir);
  const commands = scanCommands(line).map(({ words, inputs }) => {
    return { words: withoutWrappers(words), inputs };
  });
  const readWords = readingCommandsIn(line).flatMap(({ words, inputs }) => [...words, ...inputs]);
  const started = commands.map(({ words: [program = '', ...args] }) =>
    startsFile(program) ? args.find((arg) => !arg.startsWith('-')) : program,
  );
  return [...new Set(commands.flatMap(({ words, inputs }) => [...words, ...inputs]))]
    .flatMap((word) =>
      [...new Set(folders.map((folder) => resolve(folder, expand(word))))]
        .flatMap(matchesOf)
        .map((path) => {
          const isListed = !readWords.includes(word);
          return { word, path, isStarted: started.includes(word), isListed };
        }),
    )
    .filter(({ path }) => statOf(path)?.isFile());
}

/**
 * The Python modules in `ownFolder` beside the programs that a command starts: Python loads them in place of
 * its own libraries.
 */
export function modulesBeside(line: string, workdir: string, ownFolder: string): string[] {
  const isRun = scanCommands(line).some(({ words }) => startsFile(withoutWrappers(words)[0] ?? ''));
  const started = filesIn(line, workdir).filter(({ isStarted }) => isStarted);
  const folders = [...(isRun ? [workdir] : []), ...started.map(({ path }) => dirname(path))];
  return [...new Set(folders)]
    .filter((folder) => isReallyWithin(ownFolder, folder))
    .flatMap((folder) =>
      readdirSync(folder).map((name) =>
        join(folder, name.endsWith('.py') ? name : join(name, '__init__.py')),
      ),
    );
}

/**
 * The texts of files that a command names and that are newer than the run: it may have written them to run them.
 * What is not started and only fits a pattern is data, of which there can be a lot. So are pictures and documents:
 * the addresses in them, such as that of the program that has made them, are not called. A shell runs any file.
 */
export function newScriptsIn(line: string, workdir: string, startedAt: number): string[] {
  const mayRunData = scanCommands(line).some(({ words, inputs, isPiped }) => {
    const program = commandBasename(withoutWrappers(words)[0] ?? '');
    return isShell(program) || (isInterpreter(program) && (isPiped || inputs.length > 0));
  });
  return filesIn(line, workdir).flatMap(({ word, path, isStarted }) => {
    if (!isStarted && !word.endsWith(basename(path))) return [];
    // Programs can set the other time.
    const { ctimeMs = 0, size = 0 } = statOf(path) ?? {};
    if (ctimeMs < startedAt || size >= 100_000) return [];
    const bytes = readFileSync(path);
    // Each version has a text of its own: a yes to send one holds for no other.
    return !isStarted && !mayRunData && isBinary(bytes)
      ? `${word}: ${size} bytes of ${new Date(ctimeMs).toISOString()}`
      : `${word}:\n${bytes}`;
  });
}

const startsFile = (program: string) =>
  isShell(commandBasename(program)) || isInterpreter(commandBasename(program));

/** A path as programs get it, with the home folder and variables in place. */
export const expand = (path: string) =>
  expandHome(path).replace(/\$(?:env:)?(\w+)|\$\{(\w+)\}/g, (variable, name, braced) => {
    return process.env[name ?? braced] ?? variable;
  });

/** Whatever it is, a longer word is no path. */
const maxPathLength = 4096;

/**
 * The files that a pattern stands for. One for all folders below would take too long. Braces are left only in
 * quoted words, such as code and data, and the search would try all their combinations.
 */
const matchesOf = (path: string): string[] =>
  /[*?[]/.test(path) && !/\*\*|\{/.test(path) && path.length <= maxPathLength
    ? globSync(path)
    : [path];

export const statOf = (path: string): Stats | undefined => {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
};
