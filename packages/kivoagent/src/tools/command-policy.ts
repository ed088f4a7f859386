// Decides whether a command line runs, needs approval or is refused. The host's terminal has no
// rules of its own.
import { parsePlainLine, scanCommands } from './shell-parser.ts';

export type Verdict =
  | { kind: 'allow' }
  /** Needs approval. The reason is shown in the user's language. */
  | { kind: 'ask'; reason: string; reasonZh: string }
  | { kind: 'refuse'; reason: string };

const allow: Verdict = { kind: 'allow' };
const ask = (reason: string, reasonZh: string): Verdict => ({ kind: 'ask', reason, reasonZh });
const deletesFolders = ask(
  'it deletes folders with all they hold',
  '它会删除文件夹及其中的全部内容',
);
const deletesRoot: Verdict = {
  kind: 'refuse',
  reason: 'it deletes a whole disk or home folder',
};
const overDisk: Verdict = { kind: 'refuse', reason: 'it writes over a disk' };

/** Programs that runs outside the chat scope may start without approval. */
export const programsForApps = 'git npm npx node python3 ls cat mkdir cp mv'.split(' ');
/** The terminal also allows these utilities. Names must match exactly, without a path. */
const allowlist = new Set([
  ...programsForApps,
  ...'cd echo pwd true false head tail wc sort uniq cut tr grep find diff which basename dirname touch'.split(
    ' ',
  ),
]);
/** Arguments with which an allowlisted utility writes a file, runs a program or leaves the folder. */
const unsafeArguments: Readonly<Record<string, (args: string[]) => boolean>> = {
  cd: (args) => args.length !== 1 || !/^[^-+]/.test(args[0] ?? ''),
  find: (args) => args.some((arg) => /^-(exec|ok|delete|fprint|fls|files0)/.test(arg)),
  sort: (args) => args.some((arg) => arg.startsWith('-') && !/^-[bfhnruV]*([kt].*)?$/.test(arg)),
  // A second operand is the output file.
  uniq: (args) => args.filter((arg) => !/^-[cdiu]+$/.test(arg)).length > 1,
};
/** An absolute or home path or a `..` segment, also as the value of an option. */
const outsidePath = /(^|^-\w+|=)([/\\~]|[A-Za-z]:[/\\])|(^|^-\w+|[=/\\])\.\.([/\\]|$)/;
export const leavesAppFolder = ask(
  'it reaches outside the app’s folder',
  '它会访问应用文件夹之外的位置',
);
const catastrophic = /^(mkfs(\..+)?|shutdown|reboot|halt|poweroff|init)$/;
/** The commands of Windows that delete folders, given `-Recurse` or `/s`. */
const windowsDeleters = /^(remove-item|ri|rd|rmdir|del|erase)$/;
const shells = /^(sh|bash|zsh|dash|fish|pwsh|powershell|cmd)$/;
/** Programs and shell keywords that run the command that follows them. */
const wrappers =
  /^(sudo|doas|env|nohup|time|timeout|nice|ionice|setsid|stdbuf|busybox|xargs|exec|command|builtin|if|then|elif|else|while|until|do|!)$/;
/** Options, assignments, numbers and durations between a wrapper and its command. */
const isWrapperArgument = (word: string) => /^-|=|^\d+(\.\d+)?[smhd]?$/.test(word);
const disks = String.raw`\/dev\/(sd|nvme|disk|hd|mmcblk|loop)`;

/**
 * In a chat only destructive commands need approval. In any other scope everything does, except
 * plain lines of allowlisted programs.
 */
export function judgeCommandLine(
  line: string,
  isChat: boolean,
  platform = process.platform,
): Verdict {
  // For the shell of Windows, a backslash escapes nothing: "C:\" ends at its second quote.
  const danger = findDanger(platform === 'win32' ? line.replaceAll('\\', '/') : line);
  if (isChat || danger.kind !== 'allow') return danger;
  const commands = parsePlainLine(line);
  if (!commands) {
    return ask('it uses shell syntax that cannot be checked', '它使用了无法检查的 shell 语法');
  }
  return strictest(commands.map(checkAllowlist));
}

function checkAllowlist([program = '', ...args]: string[]): Verdict {
  if (!allowlist.has(program)) return ask(`it runs ${program}`, `它会运行 ${program}`);
  if (unsafeArguments[program]?.(args)) {
    return ask(`it runs ${program} with unsafe arguments`, `它会以不安全的参数运行 ${program}`);
  }
  return args.some((arg) => outsidePath.test(arg)) ? leavesAppFolder : allow;
}

const strictest = (verdicts: Verdict[]): Verdict =>
  verdicts.find(({ kind }) => kind === 'refuse') ??
  verdicts.find(({ kind }) => kind === 'ask') ??
  allow;

/** Each command within another can double the ways to read the line. */
const maxInnerCommands = 500;
interface Effort {
  left: number;
}
class TooManyCommands extends Error {}

function findDanger(line: string, effort?: Effort): Verdict {
  if (/:\s*\(\s*\)\s*\{.*:\s*\|\s*:/.test(line)) {
    return { kind: 'refuse', reason: 'it starts itself over and over' };
  }
  if (new RegExp(`>\\s*${disks}`, 'i').test(line)) return overDisk;
  const judge = effort ? judgeCommand : judgeOuterCommand;
  return strictest(
    scanCommands(line).map(({ words, isPiped }) =>
      judge(words, isPiped, effort ?? { left: maxInnerCommands }),
    ),
  );
}

function judgeOuterCommand(...command: Parameters<typeof judgeCommand>): Verdict {
  try {
    return judgeCommand(...command);
  } catch (error) {
    if (!(error instanceof TooManyCommands)) throw error;
    return ask('it holds too many commands within commands', '它嵌套了太多命令');
  }
}

function judgeCommand(words: string[], isPiped: boolean, effort: Effort): Verdict {
  if (effort.left-- === 0) throw new TooManyCommands();
  // Some file systems ignore case, so `RM` may be `rm`.
  const program = commandBasename(words[0] ?? '').toLowerCase();
  const args = words.slice(1);
  const joined = args.join(' ');

  if (wrappers.test(program)) {
    const verdict = judgeWrapped(args, isPiped, effort);
    if (verdict.kind !== 'allow' || !/^(sudo|doas)$/.test(program)) return verdict;
    return ask('it runs with the rights of the administrator', '它以管理员权限运行');
  }
  const catastrophe = catastropheOf(program, args);
  if (catastrophe === 'disk') return overDisk;
  if (catastrophe === 'root') return deletesRoot;
  if (catastrophe) return { kind: 'refuse', reason: `${program} is never run` };
  if (program === 'eval') return findDanger(joined, effort);
  if (program === 'find') {
    if (args.includes('-delete')) return deletesFolders;
    const actions = args.flatMap((word, at) => (/^-(exec|ok)(dir)?$/.test(word) ? at + 1 : []));
    return strictest(actions.map((at) => judgeCommand(args.slice(at), isPiped, effort)));
  }
  if (program === 'rm' && args.some(isRecursive)) return deletesFolders;
  if (windowsDeleters.test(program) && args.some((word) => /^(-r|\/s$)/i.test(word))) {
    return args.some(isRoot) ? deletesRoot : deletesFolders;
  }
  if (shells.test(program)) {
    const script = args[args.findIndex((word) => /^(-\w*c|\/c|-Command)$/i.test(word)) + 1];
    if (script && script !== args[0]) return findDanger(script, effort);
    if (isPiped)
      return ask('it runs a program that it has just received', '它会运行刚刚收到的程序');
  }
  if (program === 'git' && isLossy(joined.replace(gitOptions, ''))) {
    return ask('it throws away work that git cannot bring back', '它会丢弃 git 无法恢复的改动');
  }
  return allow;
}

/** The command after a wrapper's options. A word that follows an option may be its value. */
function judgeWrapped(args: string[], isPiped: boolean, effort: Effort): Verdict {
  const at = args.findIndex((word) => !isWrapperArgument(word));
  if (at < 0) return allow;
  const verdicts = [judgeCommand(args.slice(at), isPiped, effort)];
  if (args[at - 1]?.startsWith('-')) {
    // `env -S` takes a whole command line.
    verdicts.push(
      judgeWrapped(args.slice(at + 1), isPiped, effort),
      findDanger(args[at] ?? '', effort),
    );
  }
  return strictest(verdicts);
}

/**
 * Classifies commands that are refused in every scope: a forbidden `program`, a write to a `disk`
 * device, or the recursive removal of a `root` or home folder.
 */
export function catastropheOf(
  program: string,
  args: readonly string[],
): 'program' | 'disk' | 'root' | undefined {
  if (catastrophic.test(program)) return 'program';
  if (program === 'dd' && new RegExp(`\\bof=${disks}`, 'i').test(args.join(' '))) return 'disk';
  return program === 'rm' && args.some(isRecursive) && args.some(isRoot) ? 'root' : undefined;
}

const isRecursive = (word: string) => word === '--recursive' || /^-[^-]*r/i.test(word);
const isRoot = (word: string) =>
  /^(\/+\**|~\/?\**|\$\{?HOME\}?\/?\**|[A-Za-z]:[\\/]?\**|\\\\[^\\]+\\[^\\]+\\?\**)$/.test(word);
/** Options before git's own command, some with a separate value. */
const gitOptions =
  /^((-[Cc]|--(git-dir|work-tree|namespace|config-env|attr-source))\s+\S+\s+|-\S+\s+)+/;
const isLossy = (args: string) =>
  /^push\b.*(\s-f\b|--force)|^reset\b.*--hard|^clean\b.*\s-\w*f|^checkout\s+(--\s+)?\.$/.test(args);

const readers = new Set(
  'cd echo pwd true false head tail wc sort uniq cut tr grep find diff which basename dirname ls cat'.split(
    ' ',
  ),
);

/** Whether a line consists of plain commands that change no file. */
export const onlyReads = (line: string): boolean =>
  parsePlainLine(line)?.every(
    ([program = '', ...args]) => readers.has(program) && !unsafeArguments[program]?.(args),
  ) ?? false;

/** The program's name without its folder and Windows extension; the case is kept. */
export const commandBasename = (word: string) =>
  (word.split(/[\\/]/).at(-1) ?? '').replace(/\.(exe|cmd|bat|com)$/i, '');
