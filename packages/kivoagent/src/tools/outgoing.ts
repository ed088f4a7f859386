// Which command lines are known to send something. What a program sends on its own cannot be seen.
import type { KnownText } from '../run/known-text.ts';
import { commandBasename, isReader, withoutGitOptions, withoutWrappers } from './command-kinds.ts';
import { parsePlainLine, scanCommands } from './shell-parser.ts';

/** Programs that are there to reach other computers. */
const senders =
  /^(curl|wget|scp|sftp|ftp|rsync|ssh|telnet|nc|ncat|netcat|socat|mail|mailx|sendmail|mutt|nslookup|dig|host|getent|ping|iwr|irm|invoke-(webrequest|restmethod)|send-mailmessage)$/;
/** URLs, remote paths such as `ada@a.test:file`, and the network devices of bash. */
const address =
  /(?<=\b[a-z][a-z\d+.-]{0,20}:\/\/)([^\s/'"`\\?#<>()]+)|(?<=\w@)([\w.-]{1,250}):|\/dev\/(?:tcp|udp)\/([^\s/]+)/gi;
/** XML documents, Office files among them, name their vocabulary by such an address. */
const vocabulary = ['www.w3.org', 'schemas.openxmlformats.org'];

export interface Receivers {
  hosts: string[];
  /** The program is there to send, and not just one that names an address. */
  isSender: boolean;
}

/**
 * To whom a command line or its scripts can send something. Undefined if they are not known to send
 * anything, such as a download from an address that carries nothing.
 */
export function receiversOf(
  line: string,
  scripts: readonly string[],
  known: KnownText,
): Receivers | undefined {
  const commands = parsePlainLine(line, true)?.filter((words) => !isDownload(words, known));
  const rest = commands?.map((words) => words.join(' ')).join('\n') ?? line;
  const hosts = [...new Set(hostsIn([rest, ...scripts].join('\n')))];
  const sends = scanCommands(rest).some(({ words }) => isSender(words));
  return hosts.length > 0 || sends ? { hosts, isSender: sends } : undefined;
}

/** Whether what it prints can come from another computer. */
export const isOnline = (line: string): boolean =>
  hostsIn(line).length > 0 || scanCommands(line).some(({ words }) => isSender(words));

const hostsIn = (text: string): string[] =>
  [...text.matchAll(address)]
    // What stands before an @ is a name for the login there, and can look like another host.
    .map(([, ...groups]) => (groups.find(Boolean) ?? '').replace(/^.*@/, ''))
    .filter((host) => !vocabulary.includes(host));

function isSender(words: string[]): boolean {
  const [first = '', ...args] = withoutWrappers(words);
  const program = commandBasename(first).toLowerCase();
  return senders.test(program) || (program === 'git' && withoutGitOptions(args)[0] === 'push');
}

/** Whether a line does nothing but read files, and print what it loads from addresses that carry nothing. */
export const onlyReads = (line: string, known: KnownText): boolean =>
  parsePlainLine(line, true)?.every((words) => {
    const [program = '', ...args] = words;
    const writesFile =
      program === 'wget'
        ? !/(^| )-\w*O ?-( |$)/.test(args.join(' '))
        : program !== 'curl' || args.some((arg) => /^-\w*[oO]|^--(o|rem)/.test(arg));
    return isReader(program, args) || (!writesFile && isDownload(words, known));
  }) ?? false;

/** Options of the programs that download, and those of them that a value follows. */
const downloadOptions =
  /^(-[sSLfgkIJOqo#]+-?|-[mPb]|--(silent|show-error|location|fail|compressed|head|remote-name|quiet|output|max-time|retry|output-document|depth(=\d+)?|branch|single-branch))$/;
const optionsWithValue = /^(-\w*[omPb]|--(output|max-time|retry|output-document|depth|branch))$/;

function isDownload([program = '', ...given]: string[], known: KnownText): boolean {
  const args = program === 'git' && given[0] === 'clone' ? given.slice(1) : given;
  if (!/^(curl|wget)$/.test(program) && args === given) return false;
  const isValue = (at: number) =>
    optionsWithValue.test(args[at - 1] ?? '') ||
    (program === 'wget' && /O$/.test(args[at - 1] ?? ''));
  return args.every((arg, at) => {
    if (isValue(at)) return true;
    if (arg.startsWith('-')) return downloadOptions.test(arg);
    // The folder of a clone.
    if (program === 'git' && !arg.includes(':')) return true;
    return !known.addressCarries(/^\w+:\/\//.test(arg) ? arg : `http://${arg}`);
  });
}
