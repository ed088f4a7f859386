// What `curl`, `wget`, `git clone` and their like load, as far as their arguments are understood.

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

export interface Download {
  addresses: string[];
  headers: string[];
  /** Otherwise it leaves a file. */
  isPrinted: boolean;
}

/** What a command loads, if it does nothing else. */
export function downloadOf([program = '', ...given]: string[]): Download | undefined {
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
  if (headers.some((header) => header.startsWith('@'))) return undefined;
  return { addresses, headers, isPrinted: isPrinted(program, given) };
}

function isPrinted(program: string, args: string[]): boolean {
  if (program === 'wget') return /(^| )-\w*O ?-( |$)/.test(args.join(' '));
  if (isCmdlet(program)) return !args.some((arg) => /^-o/i.test(arg));
  const isOutput = (arg: string, at: number) =>
    /^-\w*[oO]|^--(o|rem)/.test(arg) && args[at + 1] !== '/dev/null';
  return /^curl(\.exe)?$/.test(program) && !args.some(isOutput);
}
