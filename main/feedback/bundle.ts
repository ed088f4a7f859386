// Packs logs and crash dumps into a gzipped tar. To fit its size cap it leaves out whole files,
// lowest priority first. Everything happens in memory, so no copy of a log stays behind.
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip, gzip } from 'node:zlib';
import { Header, Pax } from 'tar';
import { maskDump } from './mask-dump.ts';

const DEFAULT_MAX_BUNDLE = 10 * 1024 * 1024;
/** Text logs compress at least threefold. */
const RAW_BUDGET_MULTIPLIER = 3;
const REPACK_RETRY_LIMIT = 5;
const MAX_UNPACKED_BYTES = 64 * 1024 * 1024;
const TAR_BLOCK = 512;

interface BundleOpts {
  logsDir: string;
  crashDir?: string;
  /** Gets the whole text of each log, also of a rotated one. */
  sanitize(text: string): string;
  /** Keys that must not leave the computer, wherever they stand. */
  secrets?: readonly string[];
  maxBundleBytes?: number;
  appMetadata: { version: string; platform: string; locale: string };
}

interface BundleManifest {
  schema_version: 1;
  generated_at: string;
  app: BundleOpts['appMetadata'];
  files: { name: string; bytes: number; original_bytes: number; truncated: false }[];
  truncated_files: string[];
  total_bytes: number;
}

interface CandidateFile {
  absSource: string;
  tarPath: string;
  size: number;
  mtime: Date;
  /** 1 is the highest. */
  priority: number;
}

type StagedFile = CandidateFile & { content: Buffer };

/** The result can still exceed the cap; the service's own limit then decides. */
export async function bundleFeedbackLogs(options: BundleOpts) {
  const { maxBundleBytes = DEFAULT_MAX_BUNDLE, appMetadata } = options;
  const files: StagedFile[] = [];
  const leftOut: string[] = [];
  let budget = maxBundleBytes * RAW_BUDGET_MULTIPLIER;
  for (const candidate of await collectCandidates(options)) {
    const content = candidate.size <= budget && (await readSanitized(candidate, options));
    if (content) {
      files.push({ ...candidate, content });
      budget -= candidate.size;
    } else {
      leftOut.push(candidate.tarPath);
    }
  }
  for (let attempt = 0; ; attempt++) {
    const manifest = manifestOf(files, leftOut, appMetadata);
    const data = await pack(manifest, files);
    const mustShrink = data.length > maxBundleBytes && attempt < REPACK_RETRY_LIMIT;
    const dropped = mustShrink && files.pop();
    if (!dropped) return { data, manifest };
    leftOut.push(dropped.tarPath);
  }
}

async function collectCandidates({ logsDir, crashDir }: BundleOpts): Promise<CandidateFile[]> {
  const logs = await listFiles(logsDir, /\.(jsonl|gz|txt|log)$/, false);
  // The browser's crash handler sorts its dumps into subfolders.
  const dumps = crashDir ? await listFiles(crashDir, /\.dmp$/, true) : [];
  return [
    ...logs.map(({ name, ...file }) => ({
      ...file,
      tarPath: `logs/${name}`,
      priority: classifyLogFile(name),
    })),
    ...dumps.map(({ name, ...file }) => ({ ...file, tarPath: `crash-dumps/${name}`, priority: 4 })),
  ].sort((a, b) => a.priority - b.priority || a.size - b.size);
}

async function listFiles(folder: string, pattern: RegExp, recursive: boolean) {
  const files = [];
  for (const path of await readdir(folder, { recursive }).catch(() => [])) {
    if (!pattern.test(path)) continue;
    const absSource = join(folder, path);
    const info = await stat(absSource).catch(() => undefined);
    if (!info?.isFile() || info.size === 0) continue;
    files.push({ absSource, name: basename(path), size: info.size, mtime: info.mtime });
  }
  return files;
}

function classifyLogFile(name: string): number {
  if (name.startsWith('kivoagent-stderr')) return 1;
  if (name.startsWith('main-lifecycle') || name.startsWith('boot')) return 2;
  return name.startsWith('renderer-console') ? 3 : 5;
}

/**
 * Undefined for a file that can't be read, such as a log that was rotated after the listing, and
 * for an archive that can't be unpacked, because it can't be sanitised either.
 */
async function readSanitized({ absSource }: CandidateFile, options: BundleOpts) {
  const { secrets = [] } = options;
  const sanitize = (text: string) =>
    options.sanitize(secrets.reduce((rest, one) => rest.replaceAll(one, '[API_KEY]'), text));
  const raw = await readFile(absSource).catch(() => undefined);
  if (!raw) return undefined;
  if (absSource.endsWith('.dmp')) return maskDump(raw, secrets);
  if (!absSource.endsWith('.gz')) return Buffer.from(sanitize(raw.toString()));
  const unpacked = await promisify(gunzip)(raw, { maxOutputLength: MAX_UNPACKED_BYTES }).catch(
    () => undefined,
  );
  return unpacked && promisify(gzip)(sanitize(unpacked.toString()));
}

const manifestOf = (
  files: StagedFile[],
  leftOut: string[],
  app: BundleManifest['app'],
): BundleManifest => ({
  schema_version: 1,
  generated_at: new Date().toISOString(),
  app,
  files: files.map(({ tarPath, content, size }) => ({
    name: tarPath,
    bytes: content.length,
    original_bytes: size,
    truncated: false,
  })),
  truncated_files: leftOut,
  total_bytes: files.reduce((sum, { content }) => sum + content.length, 0),
});

function pack(manifest: BundleManifest, files: StagedFile[]) {
  const blocks = [
    ...tarEntry('manifest.json', Buffer.from(JSON.stringify(manifest, null, 2)), new Date()),
    ...files.flatMap(({ tarPath, content, mtime }) => tarEntry(tarPath, content, mtime)),
    Buffer.alloc(2 * TAR_BLOCK),
  ];
  return promisify(gzip)(Buffer.concat(blocks));
}

function tarEntry(path: string, content: Buffer, mtime: Date): Buffer[] {
  const header = Buffer.alloc(TAR_BLOCK);
  const size = content.length;
  const needsPax = new Header({ path, type: 'File', mode: 0o644, size, mtime }).encode(header);
  const padding = Buffer.alloc(-size & (TAR_BLOCK - 1));
  return [...(needsPax ? [new Pax({ path }).encode()] : []), header, content, padding];
}
