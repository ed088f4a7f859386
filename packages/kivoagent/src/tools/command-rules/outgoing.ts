// Which command lines are known to send something. What a program sends on its own cannot be seen.
import type { KnownText } from '../../run/known-text.ts';
import { commandBasename, isReader, withoutGitOptions, withoutWrappers } from './command-kinds.ts';
import { downloadOf } from './downloads.ts';
import { withoutPageLoads } from './page-loads.ts';
import { parsePlainLine, scanCommands } from './shell-parser.ts';

/** Programs that are there to reach other computers. */
const senders =
  /^(curl|wget|scp|sftp|ftp|rsync|ssh|telnet|nc|ncat|netcat|socat|mail|mailx|sendmail|mutt|nslookup|dig|host|getent|ping|iwr|irm|invoke-(webrequest|restmethod)|send-mailmessage|resolve-dnsname|test-(net)?connection)$/;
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
  if (onlyWritesDown(line)) return undefined;
  const commands = parsePlainLine(line, true)?.filter((words) => !onlyLoads(words, known));
  const rest = commands?.map((words) => words.join(' ')).join('\n') ?? line;
  const isHarmless = (text: string) =>
    URL.canParse(text) ? !known.addressCarries(text) : !known.headerCarries(text, '');
  const texts = [rest, ...scripts].map((text) => withoutPageLoads(text, isHarmless));
  const hosts = hostsIn(texts.join('\n'));
  const sends = scanCommands(rest).some(({ words }) => isSender(words));
  return hosts.length > 0 || sends ? { hosts, isSender: sends } : undefined;
}

/** Whether an address in it is a text like any other, as in a letterhead that `cat` adds to a file. */
function onlyWritesDown(line: string): boolean {
  const commands = scanCommands(line).map(({ words }) => withoutWrappers(words));
  const areReaders = commands.every(([program = '', ...args]) => isReader(program, args));
  // A quote within `$'…'` can hide commands from the scan.
  return commands.length > 0 && areReaders && !/\$'|\/dev\/(tcp|udp)\//.test(line);
}

/** Whether what it prints can come from another computer. */
export const isOnline = (line: string): boolean =>
  !onlyWritesDown(line) &&
  (hostsIn(line).length > 0 || scanCommands(line).some(({ words }) => isSender(words)));

/** The computers that a text names by their addresses, each once. */
export function hostsIn(text: string): string[] {
  const hosts = [...text.matchAll(address)]
    // What stands before an @ is a name for the login there, and can look like another host.
    .map(([, ...groups]) => (groups.find(Boolean) ?? '').replace(/^.*@/, '').toLowerCase())
    .map((host) => host.replace(/(?<=^[^:]+|\]):\d*$/, ''));
  return [...new Set(hosts)].filter((host) => !vocabulary.includes(host));
}

function isSender(words: string[]): boolean {
  const [first = '', ...args] = withoutWrappers(words);
  const program = commandBasename(first).toLowerCase();
  return senders.test(program) || (program === 'git' && withoutGitOptions(args)[0] === 'push');
}

/** Whether a line does nothing but read files, and print what it loads from addresses that carry nothing. */
export const onlyReadsOrLoads = (line: string, known: KnownText): boolean =>
  parsePlainLine(line, true)?.every((words) => {
    const [program = '', ...args] = words;
    return isReader(program, args) || (downloadOf(words)?.isPrinted && onlyLoads(words, known));
  }) ?? false;

function onlyLoads(words: string[], known: KnownText): boolean {
  const download = downloadOf(words);
  if (!download) return false;
  return download.addresses.every((address) => {
    const host = URL.parse(address)?.hostname;
    const carries = (header: string) => known.headerCarries(header, host ?? '');
    return host !== undefined && !known.addressCarries(address) && !download.headers.some(carries);
  });
}
