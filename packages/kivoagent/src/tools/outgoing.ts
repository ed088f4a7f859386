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

/** What follows an option that takes a value is no address. The same letter can mean something else elsewhere. */
const downloaders: Record<string, { options: RegExp; optionsWithValue: RegExp }> = {
  curl: {
    options:
      /^(-[sSLfgkIJOq#]+|-[sSLfgkIJq#]*o-|--(silent|show-error|location|fail|compressed|head|remote-name))$/,
    optionsWithValue: /^(-[sSLfgkIJq#]*[om]|--(output|max-time|retry))$/,
  },
  wget: {
    options: /^(-[qS]+|-[qS]*O-|--quiet)$/,
    optionsWithValue: /^(-[qS]*[OoP]|--output-document)$/,
  },
  'git clone': {
    options: /^(-q|--(quiet|depth=\d+|single-branch))$/,
    optionsWithValue: /^(-[bo]|--(depth|branch))$/,
  },
};

/** What a command loads, if it does nothing else. */
function downloadsOf([program = '', ...given]: string[]): string[] | undefined {
  const isClone = program === 'git' && given[0] === 'clone';
  const downloader = downloaders[isClone ? 'git clone' : program];
  if (!downloader) return undefined;
  const { options, optionsWithValue } = downloader;
  const args = isClone ? given.slice(1) : given;
  const addresses: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? '';
    if (optionsWithValue.test(arg)) at += 1;
    else if (arg.startsWith('-')) {
      if (!options.test(arg)) return undefined;
    } else if (!isClone || arg.includes(':')) {
      // Git also takes `git@host:path`.
      const address = arg.replace(/^([\w.-]+@[\w.-]+):(?!\/\/)/, 'ssh://$1/');
      addresses.push(/^\w+:\/\//.test(address) ? address : `http://${address}`);
    }
  }
  return addresses;
}

const isDownload = (words: string[], known: KnownText): boolean =>
  downloadsOf(words)?.every((one) => URL.canParse(one) && !known.addressCarries(one)) ?? false;

/** Programs that only choose among the lines they are given, with such arguments, one a line. */
const lineFilters: Record<string, RegExp> = {
  // A second operand would be a file.
  grep: /^(-(?=\w)[iovwxnahcEFP]*([ABCm]\n?\d+)?\n)*[^\n-][^\n]*$/,
  head: /^(-\d+|-[nc]\n?\d+)?$/,
  tail: /^(-\d+|-[nc]\n?\+?\d+)?$/,
  sort: /^(-[fnru]+)?$/,
};

/** The address of the page that a line prints, if it can print nothing else but messages. */
function pagePrintedBy(line: string): { address: string; followsRedirects: boolean } | undefined {
  // The strict parser takes no patterns, which could add files.
  const [loading = [], ...filters] = parsePlainLine(line.replaceAll(' 2>/dev/null', '')) ?? [];
  const [address = '', ...others] = downloadsOf(loading) ?? [];
  const isWhole =
    // Wget doesn't say where redirects have led it.
    line.startsWith('curl ') &&
    // In PowerShell, this can be the name of another program.
    process.platform !== 'win32' &&
    others.length === 0 &&
    // Programs differ in how they read unusual addresses, and braces stand for several.
    /^https?:\/\/[\w.-]+(:\d+)?([/?#][^[\]{}]*)?$/.test(address) &&
    filters.every(([program = '', ...args]) => lineFilters[program]?.test(args.join('\n')));
  const followsRedirects = loading.some((word) => /^(-[^-]*L|--location$)/.test(word));
  return isWhole ? { address, followsRedirects } : undefined;
}

/**
 * Has curl say at the end to which page redirects have led. It can be another host's, even one of the user's
 * own network.
 */
export const withFinalAddress = (line: string): string =>
  pagePrintedBy(line)?.followsRedirects && !line.includes('2>')
    ? line.replace('curl', () => String.raw`curl -w '%{stderr}Loaded %{url_effective}\n'`)
    : line;

/** The address of the page that a line has printed, if there is nothing else in its output. */
export function pageIn(output: string, line: string): string | undefined {
  const page = pagePrintedBy(line);
  if (!page?.followsRedirects) return page?.address;
  return line.includes('2>') ? undefined : /\nLoaded (\S+)\n\[exit 0\]$/.exec(output)?.[1];
}
