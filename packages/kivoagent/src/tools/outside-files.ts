// Finds the files outside the agent's folders that a command may remove or overwrite. Only what a
// command names can be known, and only of a few programs what they do with it. All others count as
// writing to every file that they name, and to the folder that they run in.
import { accessSync, constants, type Stats, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import {
  commandBasename,
  isReader,
  isShell,
  scriptAmong,
  withoutWrappers,
} from './command-kinds.ts';
import { type SimpleCommand, scanCommands, unknownText } from './shell-parser.ts';

export interface WorkPlace {
  /** Where the commands start. */
  workdir: string;
  /** Where the agent may change files unasked. */
  ownFolders: readonly string[];
  /** What is newer was made by the agent, wherever it lies. */
  startedAt: number;
}

export interface OutsideWrite {
  path: string;
  /** The program, but for a folder the whole command: it can do all sorts of things there. */
  command: string;
}

/** One for each command that may do so. */
export function findOutsideWrites(
  commands: SimpleCommand[],
  place: WorkPlace,
  namedBefore: readonly string[] = [],
): OutsideWrite[] {
  const found: OutsideWrite[] = [];
  /** What the line has named so far: `xargs` and variables can hand it to a later command. */
  const named = [...namedBefore];
  let folder = place.workdir;
  for (const { words, assigned, outputs, input, isPiped } of commands) {
    const [first = '', ...args] = withoutWrappers(words);
    const program = commandBasename(first).toLowerCase();
    const mentioned = [...args, ...assigned, input].flatMap((text) => pathsOf(text, folder));
    named.push(...mentioned);
    const written = outputs.map((path) => resolve(folder, expand(path)));
    const script = isShell(program) && !words.includes('xargs') ? scriptAmong(args) : undefined;
    if (changesFolder.test(program)) {
      folder = resolve(folder, expand(args.find((arg) => !/^-./.test(arg)) ?? '~'));
    } else if (script !== undefined) {
      const within = { ...place, workdir: folder };
      found.push(...findOutsideWrites(scanCommands(script), within, named));
    } else if (program && !isHarmless.test(program) && !isReader(program, args)) {
      written.push(...(copyTargets(program, args, folder) ?? [...mentioned, folder]));
      const isHandedMore =
        words.includes('xargs') ||
        args.some(isUnknown) ||
        // PowerShell passes files through the pipe.
        (isPiped && process.platform === 'win32');
      if (isHandedMore) written.push(...named);
    }
    const path = written.find((one) => isOutside(one, place));
    if (!path) continue;
    const isFolder = statOf(path)?.isDirectory();
    found.push({ path, command: isFolder ? [...words, input].join(' ') : program });
  }
  return found;
}

const changesFolder = /^(cd|chdir|pushd|set-location|sl)$/;
/** They create a folder at most. Shell keywords only name what the commands between them use. */
const isHarmless =
  /^(mkdir|for|foreach|case|select|export|local|declare|read|done|fi|esac|in|exit)$/;
const isUnknown = (word: string) => /\$\{?\w/.test(word) || word.includes(unknownText);

/** What `cp` and `mv` replace or take away. Undefined for other programs and unusual options. */
function copyTargets(program: string, args: string[], folder: string): string[] | undefined {
  const operands = args.filter((arg) => !arg.startsWith('-'));
  const isPlain = args.every((arg) => !/^-(-target|\w*t)/.test(arg)) && operands.length > 1;
  if (!/^(cp|mv)$/.test(program) || !isPlain) return undefined;
  const paths = operands.map((operand) => resolve(folder, expand(operand)));
  const sources = paths.slice(0, -1);
  const target = paths.at(-1) ?? '';
  const isFolder = statOf(target)?.isDirectory();
  const replaced = isFolder ? sources.map((source) => join(target, basename(source))) : [target];
  return program === 'mv' ? [...sources, ...replaced] : replaced;
}

/** Paths stand alone, behind an option's `=`, or in a script. */
const pathInText =
  /(?<![\w./~$}])(?:~|\.\.|\$\{?\w+\}?|\$env:\w+|[A-Za-z]:)?[\\/][^\s'"`,;:()<>|&]+|(?<![\w./])(?:~|\.\.|\$\{?[A-Z_]+\}?)(?![\w.])/g;

/** Scripts ask the system for the home folder, and add the rest of the path in quotes. */
const homeInScript =
  /(?:\bhome(?:dir)?\(\)|(?<=[.'"])(?:HOME|USERPROFILE)\b['"]?[\])]?)((?:\s?[/+,]\s?(?:'[^'\n]*'|"[^"\n]*"))*)/g;

function pathsOf(text: string, folder: string): string[] {
  const found = text.replace(/\b\w+:\/\/\S*/g, ' ').match(pathInText) ?? [];
  const inHome = [...text.matchAll(homeInScript)].map(([, rest = '']) =>
    ['~', ...rest.split(/['"]/).filter((_, index) => index % 2)].join('/'),
  );
  const isPath = !text.startsWith('-') && text.length < 4096 && !text.includes('\n');
  return [...(isPath ? [text] : []), ...found, ...inHome].map((path) => {
    const known = expand(path);
    const pattern = known.search(/[*?[{]/);
    // Whatever a pattern matches lies in the folder before it.
    return resolve(folder, pattern < 0 ? known : dirname(`${known.slice(0, pattern)}x`));
  });
}

const expand = (path: string) =>
  path
    .replace(/^~(?=$|[\\/])/, homedir())
    .replace(/\$(?:env:)?(\w+)|\$\{(\w+)\}/g, (variable, name, braced) => {
      return process.env[name ?? braced] ?? variable;
    });

/** Whether there is something to lose: a file or folder of the user's that could be changed. */
function isOutside(path: string, { ownFolders, startedAt }: WorkPlace): boolean {
  // First what is fast: a script can hold thousands of texts that look like paths.
  const found = statOf(path);
  if (!found?.isFile() && !found?.isDirectory()) return false;
  if (found.birthtimeMs >= startedAt || ![path, dirname(path)].some(isWritable)) return false;
  return !ownFolders.some((folder) => isReallyWithin(folder, path));
}

const statOf = (path: string): Stats | undefined => {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
};

function isWritable(path: string): boolean {
  try {
    accessSync(path, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
