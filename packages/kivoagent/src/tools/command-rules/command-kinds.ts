// What is known of single commands: which only read, and which run another command.
import { onlyCalculates } from './python-script.ts';
import { readSedScript } from './sed-script.ts';

/** Programs and shell keywords that run the command that follows them. */
const wrappers =
  /^(sudo|doas|pkexec|env|nohup|time|timeout|nice|ionice|setsid|stdbuf|busybox|xargs|exec|command|builtin|if|then|elif|else|while|until|do|!)$/;
export const isWrapper = (program: string) => wrappers.test(program);
/** Options, assignments, numbers and durations between a wrapper and its command. */
export const isWrapperArgument = (word: string) => /^-|=|^\d+(\.\d+)?[smhd]?$/.test(word);

/** The command that wrappers run, as far as their options can be told from it. */
export function withoutWrappers(words: string[]): string[] {
  let at = 0;
  while (isWrapper(commandBasename(words[at] ?? '').toLowerCase())) {
    at += 1;
    while (at < words.length && isWrapperArgument(words[at] ?? '')) at += 1;
  }
  return words.slice(at);
}

/** The program's name without its folder and Windows extension; the case is kept. */
export const commandBasename = (word: string) =>
  (word.split(/[\\/]/).at(-1) ?? '').replace(/\.(exe|cmd|bat|com)$/i, '');

const shells = /^(sh|bash|zsh|dash|fish|pwsh|powershell|cmd|source|\.)$/;
export const isShell = (program: string) => shells.test(program);

const interpreters = /^(python[\d.]*|node|deno|bun|perl|ruby|php)$/;
export const isInterpreter = (program: string) => interpreters.test(program);

const listing =
  /^(cd|ls|dir|du|df|stat|file|find|wc|md5sum|sha\d*sum|shasum|mkdir|rm|echo|pwd|test|\[)$/;
/** Whether it says something about files, but nothing of what is in them. */
export const isListing = (program: string) => listing.test(program);

/** The script that a shell gets as an argument. */
export function scriptAmong(args: string[]): string | undefined {
  const option = args.findIndex((word) => /^(-\w*c|\/c|-Command)$/i.test(word));
  return option < 0 ? undefined : (args[option + 1] ?? '');
}

/** They work everywhere, and change nothing apart from what `unsafeArguments` names. */
export const utilities =
  'cd echo pwd true false head tail wc sort uniq cut tr grep find diff which basename dirname ls cat'.split(
    ' ',
  );
/** Git is none of them: it runs what the settings of a folder name, and anybody can have written those. */
const readers = new Set([
  ...utilities,
  ...(
    'printf test [ stat file du df date whoami id uname realpath readlink md5sum sha256sum shasum cmp comm ' +
    'nl tac rev paste fold seq sleep jq ps uptime printenv nproc sed dir type ' +
    'python3 awk unzip tar uname free lsblk lscpu lsusb lspci groups who cal expr strings od column cksum pdftotext pdfinfo'
  ).split(' '),
]);
/** Of PowerShell. Some others of these verbs reach the network. */
const readingCmdlet =
  /^((get|select|measure|compare)-\w+|(test|resolve)-path|format-(table|list)|out-string|findstr|gci?|sls|ft|fl)$/i;

/** Arguments with which a reading program writes a file, runs a program or leaves the folder. */
export const unsafeArguments: Readonly<Record<string, (args: string[]) => boolean>> = {
  cd: (args) => args.length !== 1 || !/^[^-+]/.test(args[0] ?? ''),
  find: (args) => args.some((arg) => /^-(exec|ok|delete|fprint|fls|files0)/.test(arg)),
  sort: (args) => args.some((arg) => arg.startsWith('-') && !/^-[bfhnruV]*([kt].*)?$/.test(arg)),
  // A second operand is the output file.
  uniq: (args) => args.filter((arg) => !/^-[cdiu]+$/.test(arg)).length > 1,
};
const isOption = (arg: string) => arg.startsWith('-');
/** Without the utility that `find` has read the files, if it has one. */
function withoutReading(args: string[]): string[] {
  const start = args.indexOf('-exec');
  const end = args.findIndex((arg, at) => at > start && /^(\+|\\?;)$/.test(arg));
  const [program = '', ...options] = args.slice(start + 1, end);
  const reads =
    start >= 0 &&
    options.at(-1) === '{}' &&
    utilities.includes(program) &&
    isReader(program, options);
  return reads ? args.toSpliced(start, end + 1 - start) : args;
}
const writingArguments: typeof unsafeArguments = {
  ...unsafeArguments,
  cd: () => false,
  find: (args) => unsafeArguments.find?.(withoutReading(args)) ?? true,
  date: (args) => args.some((arg) => /^(-\w*s|--s)/.test(arg)),
  // Only scripts that neither start programs nor name files, and the listing of archives.
  awk: (args) => args.some((arg) => /system|getline|[>|@]|^-[^Fv]|^--/.test(arg)),
  unzip: ([option = '', ...files]) => !/^-[lvZ]$/.test(option) || files.some(isOption),
  // The archive can be on another computer.
  tar: ([option = '', ...files]) =>
    !/^-?t[vzjJa]*f$/.test(option) || files.some((file) => isOption(file) || file.includes(':')),
  // In the name of a variable, bash runs the commands that stand in brackets.
  test: (args) => args.some((arg) => arg.includes('[')),
  '[': (args) => args.some((arg) => arg.includes('[')),
  printf: ([format = '']) => isOption(format),
  file: (args) => args.some((arg) => /^(-\w*C|--c)/.test(arg)),
  // It writes a file unless the last argument is a dash, and not the value of an option.
  pdftotext: (args) =>
    args.at(-1) !== '-' || isOption(args.at(-2) ?? '-') || args.some((arg) => arg.includes('://')),
  pdfinfo: (args) => args.some((arg) => arg.includes('://')),
  // It would import modules from the folder that it runs in.
  python3: ([option, code = '', ...others]) =>
    option !== '-c' || others.length > 0 || code.includes('import') || !onlyCalculates(code),
  sed: (args) => readSedScript(args) === undefined,
};

/** Whether the command changes no file. */
export const isReader = (program: string, args: string[]): boolean =>
  (readers.has(program) && !writingArguments[program]?.(args)) ||
  (process.platform === 'win32' && readingCmdlet.test(program));

const gitOptionWithValue = /^(-[Cc]|--(git-dir|work-tree|namespace|config-env|attr-source))$/;

/** Git's own command and its arguments. */
export function withoutGitOptions(args: string[]): string[] {
  let at = 0;
  while (args[at]?.startsWith('-')) at += gitOptionWithValue.test(args[at] ?? '') ? 2 : 1;
  return args.slice(at);
}
