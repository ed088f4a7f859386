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

/** The hosts that a command or script names. Undefined if it is not known to send anything. */
export function receiversOf(text: string, isScript: boolean): string[] | undefined {
  const hosts = [...text.matchAll(address)].map(([, ...found]) => found.find(Boolean) ?? '');
  const others = [...new Set(hosts)].filter((host) => host !== vocabulary);
  const sends = !isScript && scanCommands(text).some(({ words }) => isSender(words));
  return others.length > 0 || sends ? others : undefined;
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
