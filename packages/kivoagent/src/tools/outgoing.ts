// Which command lines are known to send something. What a program sends on its own cannot be seen.
import type { KnownText } from '../run/known-text.ts';
import { commandBasename, isReader, withoutGitOptions, withoutWrappers } from './command-kinds.ts';
import { parsePlainLine, scanCommands } from './shell-parser.ts';

/** Programs that are there to reach other computers. */
const senders =
  /^(curl|wget|scp|sftp|ftp|rsync|ssh|telnet|nc|ncat|netcat|socat|mail|mailx|sendmail|mutt|nslookup|dig|host|getent|ping|iwr|irm|invoke-(webrequest|restmethod)|send-mailmessage)$/;
/** URLs, remote paths such as `ada@a.test:file`, and the network devices of bash. */
const address =
  /\b[a-z][a-z\d+.-]*:\/\/([^\s/'"`\\?#<>()]+)|\b[\w.-]+@([\w.-]+):|\/dev\/(?:tcp|udp)\/([^\s/]+)/gi;
/** XML documents name their vocabulary by such an address. */
const vocabulary = 'www.w3.org';

/** The hosts that a command line and its scripts name. Undefined if it is not known to send anything. */
export function receiversOf(line: string, scripts: readonly string[] = []): string[] | undefined {
  const found = [line, ...scripts].flatMap((text) => [...text.matchAll(address)]);
  const hosts = new Set(found.map(([, ...groups]) => groups.find(Boolean) ?? ''));
  hosts.delete(vocabulary);
  const sends = scanCommands(line).some(({ words }) => isSender(words));
  return hosts.size > 0 || sends ? [...hosts] : undefined;
}

function isSender(words: string[]): boolean {
  const [first = '', ...args] = withoutWrappers(words);
  const program = commandBasename(first).toLowerCase();
  return senders.test(program) || (program === 'git' && withoutGitOptions(args)[0] === 'push');
}

/** Whether a line does nothing but read files, and load addresses that carry nothing. */
export const onlyReadsAndLoads = (line: string, known: KnownText): boolean =>
  parsePlainLine(line, true)?.every(
    ([program = '', ...args]) =>
      isReader(program, args) || (program === 'curl' && args.every((arg) => isLoaded(arg, known))),
  ) ?? false;

const isLoaded = (arg: string, known: KnownText) =>
  arg.startsWith('-')
    ? /^-([sSLfgk]+|-(silent|location|fail|compressed))$/.test(arg)
    : !known.addressCarries(URL.canParse(arg) ? arg : `http://${arg}`);
