// The publisher's lists of runtimes and tools. Their addresses are settings without a default.
import { z } from 'zod';
import { RUNTIME_KINDS } from '../../../contracts/manifest/types.ts';
import { fetchText } from './download.ts';
import { failingAs, InstallError } from './install-error.ts';

const download = {
  version: z.string(),
  os: z.enum(['darwin', 'linux', 'win32']),
  arch: z.enum(['arm64', 'x64']),
  url: z.string().startsWith('https://'),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
};
const runtimeEntry = z.looseObject({ kind: z.enum(RUNTIME_KINDS), ...download });
const toolEntry = z.object({
  tool: z.string(),
  ...download,
  archiveType: z.enum(['file', 'tar.gz']).nullish(),
  executablePath: z.string().optional(),
});

export type RuntimeIndexEntry = z.output<typeof runtimeEntry>;

/** The runtimes that are published for this computer. */
export async function fetchRuntimeIndex(signal?: AbortSignal) {
  const schema = z.object({ version: z.string(), runtimes: z.array(runtimeEntry) });
  const { runtimes } = await fetchIndex('KIVOSTRELL_RUNTIME_INDEX_URL', schema, signal);
  return runtimes.filter(fitsThisComputer);
}

/** The tools that are published for this computer. */
export async function fetchToolIndex(signal?: AbortSignal) {
  const schema = z.object({ version: z.string(), tools: z.array(toolEntry) });
  const { tools } = await fetchIndex('KIVOSTRELL_TOOL_INDEX_URL', schema, signal);
  return tools.filter(fitsThisComputer);
}

const fitsThisComputer = ({ os, arch }: { os: string; arch: string }) =>
  os === process.platform && arch === process.arch;

/** One bad entry rejects the whole index, so that a damaged mirror cannot lead to an install. */
function fetchIndex<T>(setting: string, schema: z.ZodType<T>, signal?: AbortSignal): Promise<T> {
  return failingAs('INDEX_FETCH_FAILED', async () => {
    const url = process.env[setting];
    if (!url) {
      const message = `No download index is configured: set ${setting} to its https address.`;
      throw new InstallError('INDEX_NOT_CONFIGURED', message);
    }
    const { data, error } = schema.safeParse(JSON.parse(await fetchText(url, signal)));
    if (error) throw new Error(`${url} is malformed at ${error.issues[0]?.path.join('.')}`);
    return data;
  });
}
