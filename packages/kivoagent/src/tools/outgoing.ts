// Which command lines are known to send something. What a program sends on its own cannot be seen.
import { isIP } from 'node:net';
import { findHostBlock } from '@kivostrell/node-kit/address-guard';
import type { KnownText, PrintedPage } from '../run/known-text.ts';
import { commandBasename, isReader, withoutGitOptions, withoutWrappers } from './command-kinds.ts';
import { withoutPageLoads } from './page-loads.ts';
import { readSedScript } from './sed-script.ts';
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
  const commands = parsePlainLine(line, true)?.filter((words) => !isDownload(words, known));
  const rest = commands?.map((words) => words.join(' ')).join('\n') ?? line;
  const isHarmless = (text: string) =>
    URL.canParse(text) ? !known.addressCarries(text) : !known.headerCarries(text, '');
  const texts = [rest, ...scripts].map((text) => withoutPageLoads(text, isHarmless));
  const hosts = [...new Set(hostsIn(texts.join('\n')))];
  const sends = scanCommands(rest).some(({ words }) => isSender(words));
  return hosts.length > 0 || sends ? { hosts, isSender: sends } : undefined;
}

/** Whether what it prints can come from another computer. */
export const isOnline = (line: string): boolean =>
  hostsIn(line).length > 0 || scanCommands(line).some(({ words }) => isSender(words));

/** The computers that a text names by their addresses. */
export const hostsIn = (text: string): string[] =>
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
    return isReader(program, args) || (!writesFile(program, args) && isDownload(words, known));
  }) ?? false;

function writesFile(program: string, args: string[]): boolean {
  if (program === 'wget') return !/(^| )-\w*O ?-( |$)/.test(args.join(' '));
  if (isCmdlet(program)) return args.some((arg) => /^-o/i.test(arg));
  const isOutput = (arg: string, at: number) =>
    /^-\w*[oO]|^--(o|rem)/.test(arg) && args[at + 1] !== '/dev/null';
  return !/^curl(\.exe)?$/.test(program) || args.some(isOutput);
}

interface Downloader {
  options: RegExp;
  /** What follows them is no address. The same letter can mean something else for other programs. */
  optionsWithValue: RegExp;
  /** Their values are sent. */
  headerOptions?: RegExp;
}
const downloaders: Record<string, Downloader> = {
  curl: {
    options:
      /^(-[sSLfgikIJOq#]+|-[sSLfgikIJq#]*o-|--(silent|show-error|location|fail|include|compressed|head|remote-name))$/,
    optionsWithValue:
      /^(-[sSLfgikIJq#]*[omw]|--(output|write-out|(max|connect)-time(out)?|max-redirs|retry))$/,
    headerOptions: /^(-[sSLfgikIJq#]*[AHe]|--(user-agent|header|referer))$/,
  },
  wget: {
    options: /^(-[qS]+|-[qS]*O-|-n[cv]|--(quiet|no-verbose|(timeout|tries)=\d+))$/,
    optionsWithValue: /^(-[qS]*[OoPTt]|--(output-document|timeout|tries))$/,
    headerOptions: /^(-[qS]*U|--(user-agent|header|referer))$/,
  },
  'git clone': {
    options: /^(-q|--(quiet|depth=\d+|single-branch))$/,
    optionsWithValue: /^(-[bo]|--(depth|branch))$/,
  },
  cmdlet: {
    options: /^-(uri|usebasicparsing)$/i,
    optionsWithValue: /^-(outfile|timeoutsec)$/i,
    headerOptions: /^-useragent$/i,
  },
};
const isCmdlet = (program: string) => /^(iwr|irm|invoke-(webrequest|restmethod))$/i.test(program);

interface Download {
  addresses: string[];
  headers: string[];
}

/** What a command loads, if it does nothing else. */
function downloadOf([program = '', ...given]: string[]): Download | undefined {
  const isClone = program === 'git' && given[0] === 'clone';
  const name = isCmdlet(program) ? 'cmdlet' : program.replace(/\.exe$/, '');
  const downloader = downloaders[isClone ? 'git clone' : name];
  if (!downloader) return undefined;
  const { options, optionsWithValue, headerOptions } = downloader;
  const args = (isClone ? given.slice(1) : given).flatMap((arg) => {
    const [, option, value] = /^(--[\w-]+)=(.*)$/s.exec(arg) ?? [];
    return option && value && headerOptions?.test(option) ? [option, value] : arg;
  });
  const addresses: string[] = [];
  const headers: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? '';
    if (headerOptions?.test(arg)) headers.push(args[++at] ?? '');
    else if (optionsWithValue.test(arg)) at += 1;
    else if (arg.startsWith('-')) {
      if (!options.test(arg)) return undefined;
    } else if (!isClone || arg.includes(':')) {
      // Git also takes `git@host:path`.
      const address = arg.replace(/^([\w.-]+@[\w.-]+):(?!\/\/)/, 'ssh://$1/');
      addresses.push(/^\w+:\/\//.test(address) ? address : `http://${address}`);
    }
  }
  // Curl reads headers from a file that is named like this.
  return headers.some((header) => header.startsWith('@')) ? undefined : { addresses, headers };
}

function isDownload(words: string[], known: KnownText): boolean {
  const { addresses, headers = [] } = downloadOf(words) ?? {};
  return Boolean(
    addresses?.every((address) => {
      const host = URL.parse(address)?.hostname;
      const carries = (header: string) => known.headerCarries(header, host ?? '');
      return host !== undefined && !known.addressCarries(address) && !headers.some(carries);
    }),
  );
}

/** Characters that separate words, as programs write them. */
const separators = String.raw`([^\p{L}\p{N}\n\\]|\\[nrt])+`;

/** Programs that only choose among what they are given, with such arguments, one a line. */
const filters: Record<string, RegExp> = {
  // A second operand would be a file.
  grep: /^(-(?=\w)[iovwxnahcEFP]*([ABCm]\n?\d+)?\n)*[^\n-][^\n]*$/,
  head: /^(-\d+|-[nc]\n?\d+)?$/,
  tail: /^(-\d+|-[nc]\n?\+?\d+)?$/,
  sort: /^(-[fnru]+)?$/,
  uniq: /^(-[ciu]+)?$/,
  awk: /^(-F\n?[^\n]+\n)?\{ ?print \$\d+(, ?\$\d+)* ?\}$/,
  cut: /^(-[dfc]\n?[^\n-][^\n]*(\n|$))+$/,
  tr: new RegExp(`^(-d\n${separators}|-s\n[^\n]+|${separators}\n${separators})$`, 'u'),
};

function onlyChooses([program = '', ...args]: string[]): boolean {
  if (program === 'sed') {
    const { files, inserted } = readSedScript(args) ?? {};
    return files?.length === 0 && !/[\p{L}\p{N}]/u.test(inserted?.replace(/\\[\dnt]/g, '') ?? '');
  }
  return filters[program]?.test(args.join('\n')) ?? false;
}

/** The page that a line prints, if it can print nothing else but messages. */
function addressPrintedBy(line: string): string | undefined {
  // The strict parser takes no patterns, which could add files.
  const [loading = [], ...others] = parsePlainLine(withMessages(line)) ?? [];
  const { addresses = [], headers = [] } = downloadOf(loading) ?? {};
  const [address = ''] = addresses;
  const [program = ''] = loading;
  const isWhole =
    line.startsWith(`${program} `) &&
    // In PowerShell, these names can stand for another program.
    (process.platform === 'win32' ? program === 'curl.exe' : /^(curl|wget)$/.test(program)) &&
    !loading.some((word) => /^-\w*w$|^--write/.test(word)) &&
    // With others, the site could know who asks.
    headers.every((header) => /^(Mozilla\/|accept|user-agent:)/i.test(header)) &&
    addresses.length === 1 &&
    // Programs differ in how they read unusual addresses, and braces stand for several.
    /^https?:\/\/[\w.-]+(:\d+)?([/?#][^[\]{}]*)?$/.test(address) &&
    others.every(onlyChooses);
  return isWhole ? address : undefined;
}

const withMessages = (line: string) => line.replaceAll(' 2>/dev/null', '');

/**
 * Has the program say at the end which page it was: redirects can lead to another host, and names to the
 * user's own network.
 */
export function withPageReport(line: string): string {
  const address = addressPrintedBy(line);
  if (!address) return line;
  return line.startsWith('wget')
    ? // This has to stand behind `-q`.
      withMessages(line).replace(new RegExp(`${RegExp.escape(address)}["']?`), '$& --no-quiet -nv')
    : withMessages(line).replace(
        /^\S+/,
        (curl) => String.raw`${curl} -w '%{stderr}Loaded %{url_effective} from %{remote_ip}\n'`,
      );
}

const pageReport = /\n(?:Loaded (\S+) from (\S*)|[\d-]+ [\d:]+ URL: ?(\S+) .*)\n\[exit 0\]$/;

/** The page that a line has printed, if there is nothing else in its output. */
export function pageIn(output: string, line: string): PrintedPage | undefined {
  if (!addressPrintedBy(line)) return undefined;
  const [, address, server, addressOfWget] = pageReport.exec(output) ?? [];
  if (addressOfWget) return { address: addressOfWget, isPublic: false };
  return address
    ? { address, isPublic: isIP(server ?? '') > 0 && !findHostBlock(server ?? '', []) }
    : undefined;
}
