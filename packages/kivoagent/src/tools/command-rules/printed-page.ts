// Finds out which page a command line has printed: everybody can read that, and the agent may follow its links.
import { isIP } from 'node:net';
import { findHostBlock } from '@kivostrell/node-kit/address-guard';
import type { PrintedPage } from '../../run/known-text.ts';
import { downloadOf } from './downloads.ts';
import { readSedScript } from './sed-script.ts';
import { parsePlainLine } from './shell-parser.ts';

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
