// The publisher's lists of runtimes and tools. Their addresses are settings without a default.
import { z } from 'zod';
import { RUNTIME_KINDS } from '../../../contracts/manifest/types.ts';
import { fetchText } from './download.ts';
import { failingAs, InstallError } from './install-error.ts';
import { type ListFormat, parseList } from './parse-list.ts';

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

const runtimeIndex = {
  tag: '[runtime-fetcher]',
  name: 'index.json',
  schema: z.object(
    {
      version: z.string('index.json missing version field'),
      runtimes: z.array(runtimeEntry, 'index.json runtimes must be an array'),
    },
    'index.json must be a JSON object',
  ),
};
const toolIndex = {
  tag: '[tool-fetcher]',
  name: 'index',
  schema: z.object(
    {
      version: z.string('index missing version field'),
      tools: z.array(toolEntry, 'index tools must be an array'),
    },
    'index must be an object',
  ),
};

/** The runtimes that are published for this computer. */
export async function fetchRuntimeIndex(signal?: AbortSignal) {
  const { runtimes } = await fetchIndex('KIVOSTRELL_RUNTIME_INDEX_URL', runtimeIndex, signal);
  return runtimes.filter(fitsThisComputer);
}

/** The tools that are published for this computer. */
export async function fetchToolIndex(signal?: AbortSignal) {
  const { tools } = await fetchIndex('KIVOSTRELL_TOOL_INDEX_URL', toolIndex, signal);
  return tools.filter(fitsThisComputer);
}

const fitsThisComputer = ({ os, arch }: { os: string; arch: string }) =>
  os === process.platform && arch === process.arch;

function fetchIndex<T>(
  setting: string,
  format: Omit<ListFormat<T>, 'malformedEntry'>,
  signal?: AbortSignal,
): Promise<T> {
  const { tag, name } = format;
  const malformedEntry = (key: PropertyKey, entry: unknown) =>
    `${name} entry ${String(key)} is malformed: ${JSON.stringify(entry)}`;
  const names = { request: `${tag} index`, file: `${tag} ${name}` };
  return failingAs('INDEX_FETCH_FAILED', async () => {
    const url = process.env[setting];
    if (!url) {
      const message = `No download index is configured: set ${setting} to its https address.`;
      throw new InstallError('INDEX_NOT_CONFIGURED', message);
    }
    return parseList(await fetchText(url, { signal, names }), { ...format, malformedEntry });
  });
}
