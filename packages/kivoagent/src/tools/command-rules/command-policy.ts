// Decides whether a command line runs, needs approval or is refused. The host's terminal has no
// rules of its own.
import {
  commandBasename,
  isInterpreter,
  isReader,
  isShell,
  isWrapper,
  isWrapperArgument,
  scriptAmong,
  unsafeArguments,
  utilities,
  withoutGitOptions,
} from './command-kinds.ts';
import { mayMatchOptions } from './named-files.ts';
import { findOutsideWrites, type OutsideWrite, type WorkPlace } from './outside-files.ts';
import { parsePlainLine, type SimpleCommand, scanCommands, unknownText } from './shell-parser.ts';

export type Verdict =
  | { kind: 'allow' }
  /** Needs approval. The reason is shown in the user's language. */
  | { kind: 'ask'; reason: string; reasonZh: string; writes?: readonly OutsideWrite[] }
  | { kind: 'refuse'; reason: string };

const allow: Verdict = { kind: 'allow' };
const ask = (reason: string, reasonZh: string): Verdict => ({ kind: 'ask', reason, reasonZh });
const deletesFolders = ask(
  'it deletes folders with all they hold',
  '它会删除文件夹及其中的全部内容',
);
const deletesFound = ask('it deletes all that it finds', '它会删除找到的全部内容');
const deletesRoot: Verdict = {
  kind: 'refuse',
  reason: 'it deletes a whole disk or home folder',
};
const overDisk: Verdict = { kind: 'refuse', reason: 'it writes over a disk' };

/** Programs that runs outside the chat scope may start without approval. */
export const programsForApps = 'git npm npx node python3 ls cat mkdir cp mv'.split(' ');
/** The terminal also allows these utilities. Names must match exactly, without a path. */
const allowlist = new Set([...programsForApps, ...utilities, 'touch']);
/** An absolute or home path or a `..` segment, also as the value of an option. */
const outsidePath = /(^|^-\w+|=)([/\\~]|[A-Za-z]:[/\\])|(^|^-\w+|[=/\\])\.\.([/\\]|$)/;
export const leavesAppFolder = ask(
  'it reaches outside the app’s folder',
  '它会访问应用文件夹之外的位置',
);
const catastrophic = /^(mkfs(\..+)?|shutdown|reboot|halt|poweroff|init)$/;
const catastrophicOnWindows =
  /^(format|(format|clear|initialize)-(volume|disk)|remove-partition|diskpart|(stop|restart)-computer)$/;
/** The commands of Windows that delete folders, given `-Recurse` or `/s`. */
const windowsDeleters = /^(remove-item|ri|rd|rmdir|del|erase)$/;
/** Such as `[IO.Directory]::Delete`, and the method of an object in parentheses. */
const deletingMethod = /(\]::|^\.)delete/;
const administrators = /^(sudo|doas|pkexec|su|runuser)$/;
const disks = String.raw`\/dev\/(sd|nvme|disk|hd|mmcblk|loop)`;

const asAdministrator = ask('it runs with the rights of the administrator', '它以管理员权限运行');
const runsReceived = ask('it runs a program that it has just received', '它会运行刚刚收到的程序');
const afterDenial = ask(
  'you have refused something in this run, and it may do more than read',
  '你在本次任务中拒绝过操作，而它可能不只是读取',
);

export interface CommandScope {
  /** The user's own chat, in which commands run unasked unless they can destroy something. */
  isChat: boolean;
  place?: WorkPlace;
  /** What the user has allowed in this run. */
  allowedWrites?: readonly OutsideWrite[];
  /** The user has refused something in this run, and the agent may try another way. */
  hasRefused?: boolean;
  platform?: NodeJS.Platform;
}

/**
 * In a chat, commands need approval if they can destroy something or change files outside the agent's
 * folders. In any other scope everything does, except plain lines of allowlisted programs.
 */
export function judgeCommandLine(line: string, scope: CommandScope): Verdict {
  // For the shell of Windows, a backslash escapes nothing: "C:\" ends at its second quote.
  const { isChat, hasRefused, place, platform = process.platform } = scope;
  const text = platform === 'win32' ? line.replaceAll('\\', '/') : line;
  const danger = findDanger(text, { left: maxInnerCommands, platform });
  if (danger.kind !== 'allow') return danger;
  const mayWrite = () => !onlyReads(line) || (place && mayMatchOptions(line, place.workdir));
  if (hasRefused && mayWrite()) return afterDenial;
  if (isChat) return judgeWrites(scanCommands(text), scope);
  const commands = parsePlainLine(line);
  if (!commands) {
    return ask('it uses shell syntax that cannot be checked', '它使用了无法检查的 shell 语法');
  }
  return strictest(commands.map(checkAllowlist));
}

/** Judges a program that runs without a shell. Outside the chat scope the host has rules of its own. */
export function judgeProgram(words: string[], scope: CommandScope): Verdict {
  const [program = '', ...args] = words;
  if (scope.hasRefused && !isReader(program, args)) return afterDenial;
  if (!scope.isChat) return allow;
  const command = { words, input: '', assigned: [], outputs: [], inputs: [], isPiped: false };
  const { platform = process.platform } = scope;
  const danger = judgeOuterCommand(command, undefined, { left: maxInnerCommands, platform });
  // In its own folders, the agent may delete folders in this way.
  return danger.kind === 'allow' || danger === deletesFolders || danger === deletesFound
    ? judgeWrites([command], scope)
    : danger;
}

const maxNamedFiles = 10;

function judgeWrites(commands: SimpleCommand[], scope: CommandScope): Verdict {
  const { place, allowedWrites = [] } = scope;
  const isAllowed = ({ path, command }: OutsideWrite) =>
    allowedWrites.some((one) => one.path === path && one.command === command);
  const writes = (place ? findOutsideWrites(commands, place) : []).filter(
    (write) => !isAllowed(write),
  );
  if (writes.length === 0) return allow;
  const all = [...new Set(writes.map(({ path }) => path))];
  const more = all.length > maxNamedFiles ? ` … (${all.length})` : '';
  const paths = all.slice(0, maxNamedFiles).join(', ') + more;
  return {
    kind: 'ask',
    reason: `it can remove or overwrite files of yours: ${paths}`,
    reasonZh: `它可能会删除或覆盖你的文件：${paths}`,
    writes,
  };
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
  platform: NodeJS.Platform;
}
class TooManyCommands extends Error {}

function findDanger(line: string, effort: Effort): Verdict {
  if (/:\s*\(\s*\)\s*\{.*:\s*\|\s*:/.test(line)) {
    return { kind: 'refuse', reason: 'it starts itself over and over' };
  }
  if (new RegExp(`>\\s*${disks}`, 'i').test(line)) return overDisk;
  // Each command of the line itself may take the whole effort.
  const judge = effort.left === maxInnerCommands ? judgeOuterCommand : judgeCommand;
  const commands = scanCommands(line);
  return strictest(commands.map((command, at) => judge(command, commands[at - 1], effort)));
}

function judgeOuterCommand(
  command: SimpleCommand,
  previous: SimpleCommand | undefined,
  effort: Effort,
): Verdict {
  try {
    return judgeCommand(command, previous, { ...effort });
  } catch (error) {
    if (!(error instanceof TooManyCommands)) throw error;
    return ask('it holds too many commands within commands', '它嵌套了太多命令');
  }
}

function judgeCommand(
  command: SimpleCommand,
  previous: SimpleCommand | undefined,
  effort: Effort,
): Verdict {
  if (effort.left-- === 0) throw new TooManyCommands();
  // Some file systems ignore case, so `RM` may be `rm`.
  const program = commandBasename(command.words[0] ?? '').toLowerCase();
  const args = command.words.slice(1);
  const judgeInner = (words: string[]) => judgeCommand({ ...command, words }, previous, effort);

  if (isWrapper(program)) {
    const verdict = judgeWrapped(args, judgeInner, effort);
    return verdict.kind === 'allow' && administrators.test(program) ? asAdministrator : verdict;
  }
  const catastrophe = catastropheOf(program, args, effort.platform);
  if (catastrophe === 'disk') return overDisk;
  if (catastrophe === 'root') return deletesRoot;
  if (catastrophe) return { kind: 'refuse', reason: `${program} is never run` };
  if (program === 'eval') {
    const script = args.join(' ');
    return runsOutput(script, previous) ? runsReceived : findDanger(script, effort);
  }
  if (program === 'find') {
    if (args.includes('-delete')) return deletesFound;
    const actions = args.flatMap((word, at) => (/^-(exec|ok)(dir)?$/.test(word) ? at + 1 : []));
    return strictest(actions.map((at) => judgeInner(args.slice(at))));
  }
  if (program === 'rm' && args.some(isRecursive)) return deletesFolders;
  if (windowsDeleters.test(program) && args.some((word) => /^(-r|\/s$)/i.test(word))) {
    return args.some(isRoot) ? deletesRoot : deletesFolders;
  }
  if (deletingMethod.test(program)) return deletesFolders;
  if (isShell(program) || administrators.test(program)) {
    const given = scriptAmong(args);
    const script = given ?? command.input;
    const verdict = findDanger(script, effort);
    if (verdict.kind !== 'allow') return verdict;
    if (administrators.test(program)) return asAdministrator;
    if (command.isPiped && given === undefined) return runsReceived;
    if (runsOutput(script, previous)) return runsReceived;
  }
  if (isInterpreter(program)) {
    const isPiped = command.isPiped && args.every((word) => word === '-');
    if (isPiped && !isFromFiles(previous)) return runsReceived;
    const option = args.findIndex((word) => /^-(c|e|-eval)$/.test(word));
    if (option >= 0 && runsOutput(args[option + 1] ?? '', previous)) return runsReceived;
  }
  if (program === 'git' && isLossy(withoutGitOptions(args))) {
    return ask('it throws away work that git cannot bring back', '它会丢弃 git 无法恢复的改动');
  }
  return allow;
}

/** Whether a script is what another command has printed, such as a download. */
const runsOutput = (script: string, printer: SimpleCommand | undefined) =>
  script.trimStart().startsWith(unknownText) && !isFromFiles(printer);

function isFromFiles(printer: SimpleCommand | undefined): boolean {
  const [program = '', ...args] = printer?.words ?? [];
  return isReader(program, args);
}

/** The command after a wrapper's options. A word that follows an option may be its value. */
function judgeWrapped(
  args: string[],
  judgeInner: (words: string[]) => Verdict,
  effort: Effort,
): Verdict {
  const at = args.findIndex((word) => !isWrapperArgument(word));
  if (at < 0) return allow;
  const verdicts = [judgeInner(args.slice(at))];
  if (args[at - 1]?.startsWith('-')) {
    // `env -S` takes a whole command line.
    verdicts.push(
      judgeWrapped(args.slice(at + 1), judgeInner, effort),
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
  platform = process.platform,
): 'program' | 'disk' | 'root' | undefined {
  if (catastrophic.test(program)) return 'program';
  if (platform === 'win32' && catastrophicOnWindows.test(program)) return 'program';
  if (program === 'dd' && new RegExp(`\\bof=${disks}`, 'i').test(args.join(' '))) return 'disk';
  return program === 'rm' && args.some(isRecursive) && args.some(isRoot) ? 'root' : undefined;
}

const isRecursive = (word: string) => word === '--recursive' || /^-[^-]*r/i.test(word);
const isRoot = (word: string) =>
  /^(\/+\**|~\/?\**|\$\{?HOME\}?\/?\**|[A-Za-z]:[\\/]?\**|\\\\[^\\]+\\[^\\]+\\?\**)$/.test(word);
/** Options can be abbreviated. */
function isLossy([command, ...args]: string[]): boolean {
  const has = (long: string, short = '-') =>
    args.some((arg) =>
      arg.startsWith('--')
        ? arg.length > 2 && (long.startsWith(arg) || arg.startsWith(long))
        : arg.startsWith('-') && arg.includes(short, 1),
    );
  const operands = args.filter((arg) => !arg.startsWith('-'));
  switch (command) {
    case 'push':
      return (
        has('--force', 'f') || has('--delete', 'd') || operands.some((arg) => /^[+:]/.test(arg))
      );
    case 'reset':
      return has('--hard');
    case 'clean':
      return !has('--dry-run', 'n');
    case 'restore':
      return !has('--staged', 'S') || has('--worktree', 'W');
    case 'checkout': {
      // Behind a commit stand the files that it replaces, unless a branch begins there.
      const isNewBranch = has('--orphan', 'b') || has('--orphan', 'B');
      const isFile = args.includes('--') || operands.length > 1 || /^\.|\*/.test(operands[0] ?? '');
      return has('--force', 'f') || (isFile && !isNewBranch);
    }
    case 'switch':
      return has('--force', 'f') || has('--discard-changes');
    case 'stash':
      return /^(drop|clear)$/.test(args[0] ?? '');
    default:
      return false;
  }
}

/** Whether a line consists of plain commands that change no file. */
export const onlyReads = (line: string): boolean =>
  parsePlainLine(line, true)?.every(([program = '', ...args]) => isReader(program, args)) ?? false;
