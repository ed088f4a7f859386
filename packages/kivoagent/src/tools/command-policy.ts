// What the engine lets a command line do before the host's terminal gets it. The terminal itself
// has no rules. This reads command lines well enough to find their programs; it is no shell.

export type Verdict =
  | { kind: 'allow' }
  /** Somebody has to say yes, and reads why in their own language. */
  | { kind: 'ask'; reason: string; reasonZh: string }
  | { kind: 'refuse'; reason: string };

const allow: Verdict = { kind: 'allow' };
const ask = (reason: string, reasonZh: string): Verdict => ({ kind: 'ask', reason, reasonZh });
const deletesFolders = ask(
  'it deletes folders with all they hold',
  '它会删除文件夹及其中的全部内容',
);
const overDisk: Verdict = { kind: 'refuse', reason: 'it writes over a disk' };

/** Work on an app may run these without a question. */
export const programsForApps = 'git npm npx node python3 ls cat mkdir cp mv'.split(' ');
/** A command line may also use the shell's own words and tools. */
const known = new Set([
  ...programsForApps,
  ...(
    'cd echo printf pwd true false test head tail wc sort uniq cut tr grep find diff which date basename dirname touch ' +
    'for done fi'
  ).split(' '),
]);
const catastrophic = /^(mkfs(\..+)?|shutdown|reboot|halt|poweroff|init)$/;
const shells = /^(sh|bash|zsh|dash|fish|pwsh|powershell|cmd)$/;
/** Programs, and words of the shell, that run the program named after them. */
const wrappers =
  /^(sudo|doas|env|nohup|time|timeout|nice|ionice|setsid|stdbuf|busybox|xargs|exec|command|builtin|if|then|elif|else|while|until|do|!)$/;
/** What stands between a wrapper and the program: options, assignments, numbers and times. */
const isNoProgram = (word: string) => /^-|=|^\d+(\.\d+)?[smhd]?$/.test(word);
const disks = String.raw`\/dev\/(sd|nvme|disk|hd|mmcblk|loop)`;

/** `chat`: the user is treated like someone at their own terminal, who is asked before damage. */
export function judgeCommandLine(line: string, isChat: boolean): Verdict {
  if (/:\s*\(\s*\)\s*\{.*:\s*\|\s*:/.test(line)) {
    return { kind: 'refuse', reason: 'it starts itself over and over' };
  }
  if (new RegExp(`>\\s*${disks}`, 'i').test(line)) return overDisk;
  let verdict = allow;
  for (const { words, isPiped } of commandsOf(line)) {
    const next = judgeCommand(words, isPiped, isChat);
    if (next.kind === 'refuse') return next;
    if (next.kind === 'ask' && verdict.kind === 'allow') verdict = next;
  }
  return verdict;
}

function judgeCommand(words: string[], isPiped: boolean, isChat: boolean): Verdict {
  const program = commandBasename(words[0] ?? '');
  const args = words.slice(1);
  const joined = args.join(' ');

  if (wrappers.test(program)) {
    const inner = args.findIndex((word) => !isNoProgram(word));
    const verdict = inner < 0 ? allow : judgeCommand(args.slice(inner), isPiped, isChat);
    if (verdict.kind !== 'allow' || !/^(sudo|doas)$/.test(program)) return verdict;
    return ask('it runs with the rights of the administrator', '它以管理员权限运行');
  }
  const catastrophe = catastropheOf(program, args);
  if (catastrophe === 'disk') return overDisk;
  if (catastrophe === 'root') {
    return { kind: 'refuse', reason: 'it deletes a whole disk or home folder' };
  }
  if (catastrophe) return { kind: 'refuse', reason: `${program} is never run` };
  if (program === 'eval') return judgeCommandLine(joined, isChat);
  if (program === 'find') {
    if (args.includes('-delete')) return deletesFolders;
    const inner = args.findIndex((word) => /^-(exec|execdir|ok|okdir)$/.test(word));
    if (inner >= 0) return judgeCommand(args.slice(inner + 1), isPiped, isChat);
  }
  if (program === 'rm' && args.some(isRecursive)) return deletesFolders;
  if (shells.test(program)) {
    const script = args[args.findIndex((word) => /^(-\w*c|\/c|-Command)$/i.test(word)) + 1];
    if (script && script !== args[0]) return judgeCommandLine(script, isChat);
    if (isPiped)
      return ask('it runs a program that it has just received', '它会运行刚刚收到的程序');
  }
  if (program === 'git' && isLossy(joined)) {
    return ask('it throws away work that git cannot bring back', '它会丢弃 git 无法恢复的改动');
  }
  if (!isChat && !known.has(program)) return ask(`it runs ${program}`, `它会运行 ${program}`);
  return allow;
}

/**
 * What nobody gets done, not even a person at their own terminal: a `program` that is never run, or
 * the end of a whole `disk` or of all files below a `root`.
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
const isLossy = (args: string) =>
  /^push\b.*(\s-f\b|--force)|^reset\b.*--hard|^clean\b.*\s-\w*f|^checkout\s+(--\s+)?\.$/.test(args);

/** The program's bare name, whatever its path, ending or letter case. */
export const commandBasename = (word: string) =>
  (word.split(/[\\/]/).at(-1) ?? '').replace(/\.(exe|cmd|bat|com)$/i, '').toLowerCase();

interface SimpleCommand {
  words: string[];
  /** It reads what the command before it writes. */
  isPiped: boolean;
}

/** The simple commands of a line, those inside `$( )` and backticks too. */
function commandsOf(line: string): SimpleCommand[] {
  const commands: SimpleCommand[] = [];
  let words: string[] = [];
  let word: string | undefined;
  let quote = '';
  let isPiped = false;
  const endWord = () => {
    if (word !== undefined) words.push(word);
    word = undefined;
  };
  const endCommand = (pipes: boolean) => {
    endWord();
    // Assignments stand before the program's name.
    while (/^\w+=/.test(words[0] ?? '')) words.shift();
    if (words.length > 0) commands.push({ words, isPiped });
    words = [];
    isPiped = pipes;
  };

  for (let at = 0; at < line.length; at++) {
    const char = line[at] ?? '';
    const opensCommand = quote !== "'" && (char === '`' || (char === '$' && line[at + 1] === '('));
    if (opensCommand) {
      const end = char === '`' ? line.indexOf('`', at + 1) : closingParenthesis(line, at + 1);
      const inner = line.slice(char === '`' ? at + 1 : at + 2, end < 0 ? undefined : end);
      commands.push(...commandsOf(inner));
      word = `${word ?? ''}…`;
      at = end < 0 ? line.length : end;
    } else if (quote) {
      if (char === quote) quote = '';
      else word += char === '\\' && quote === '"' ? (line[++at] ?? '') : char;
    } else if (char === '"' || char === "'") {
      quote = char;
      word ??= '';
    } else if (char === '\\' && /[\s"'\\$&;|()]/.test(line[at + 1] ?? '')) {
      word = (word ?? '') + line[++at];
    } else if (/[;&|\n(){}]/.test(char)) {
      endCommand(char === '|' && line[at + 1] !== '|' && line[at - 1] !== '|');
    } else if (/\s/.test(char)) {
      endWord();
    } else {
      word = (word ?? '') + char;
    }
  }
  endCommand(false);
  return commands;
}

function closingParenthesis(line: string, open: number): number {
  let depth = 0;
  for (let at = open; at < line.length; at++) {
    if (line[at] === '(') depth += 1;
    if (line[at] === ')' && --depth === 0) return at;
  }
  return -1;
}
