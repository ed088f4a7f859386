import { systemTools } from '@kivostrell/node-kit/system-tools';

const encodings: Readonly<Record<string, string>> = {
  866: 'ibm866',
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
};

let found: Promise<string | undefined> | undefined;

/**
 * What the shell of Windows prints in, such as GBK on a Chinese system. Undefined where everything
 * prints UTF-8, and for a code page that cannot be decoded here.
 */
export function findConsoleEncoding(): Promise<string | undefined> {
  found ??= process.platform === 'win32' ? readCodePage() : Promise.resolve(undefined);
  return found;
}

async function readCodePage(): Promise<string | undefined> {
  const key = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Nls\\CodePage';
  const { stdout } = await systemTools
    .run('reg', ['query', key, '/v', 'OEMCP'], { timeoutMs: 5000 })
    .catch(() => ({ stdout: '' }));
  return encodings[/REG_SZ\s+(\d+)/.exec(stdout)?.[1] ?? ''];
}
