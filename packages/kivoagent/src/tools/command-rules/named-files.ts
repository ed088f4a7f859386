// The files that a command or a script names, and the scripts among them that the run has just written.
import { readdirSync, readFileSync, type Stats, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { commandBasename, isInterpreter, isShell, withoutWrappers } from './command-kinds.ts';
import { scanCommands } from './shell-parser.ts';

const start = String.raw`(?:~|\$HOME|\$\{HOME\}|[A-Z]:)?[\\/]`;
/** Between quotes, a path can have blanks. */
const pathInText = new RegExp(
  String.raw`(?<=(["'\x60]))${start}[^"'\x60\n]+(?=\1)|${start}[\p{L}\p{N}_.\\/-]+`,
  'gu',
);

/** The user's files that a command or script names in full. */
export const homePathsIn = (text: string): string[] =>
  [...new Set(text.match(pathInText))]
    .map(expand)
    .filter((path) => isReallyWithin(homedir(), path) && statOf(path)?.isFile());

/** The same as people write them. */
export const homeFilesIn = (text: string): string[] =>
  homePathsIn(text).map((path) => join('~', relative(homedir(), path)));

export interface NamedFile {
  word: string;
  path: string;
  /** The command runs it, as far as can be told. */
  isStarted: boolean;
}

/** The files that a command names. */
export function filesIn(line: string, workdir: string): NamedFile[] {
  const commands = scanCommands(line).map(({ words }) => withoutWrappers(words));
  const started = commands.map(([program = '', ...args]) =>
    startsFile(program) ? args.find((arg) => !arg.startsWith('-')) : program,
  );
  return [...new Set(commands.flat())]
    .map((word) => {
      return { word, path: resolve(workdir, expand(word)), isStarted: started.includes(word) };
    })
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

/** The texts of files that a command names and that are newer than the run: it may have written them to run them. */
export const newScriptsIn = (line: string, workdir: string, startedAt: number): string[] =>
  filesIn(line, workdir).flatMap(({ word, path }) => {
    const { mtimeMs = 0, size = 0 } = statOf(path) ?? {};
    const isNew = mtimeMs >= startedAt && size < 100_000;
    return isNew ? `${word}:\n${readFileSync(path, 'utf8')}` : [];
  });

const startsFile = (program: string) =>
  isShell(commandBasename(program)) || isInterpreter(commandBasename(program));

/** A path as programs get it, with the home folder and variables in place. */
export const expand = (path: string) =>
  path
    .replace(/^~(?=$|[\\/])/, homedir())
    .replace(/\$(?:env:)?(\w+)|\$\{(\w+)\}/g, (variable, name, braced) => {
      return process.env[name ?? braced] ?? variable;
    });

export const statOf = (path: string): Stats | undefined => {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
};
