// An app that declares file output is judged by the files it writes, not by what its page says.
import { readFileSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { extname, join, relative } from 'node:path';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { listAppFiles } from '../../contracts/package/read-app-folder.ts';
import { isOwnScript } from '../../contracts/review/with-scripts.ts';
import type { SelfTestTranslator } from './texts.ts';

export interface ArtifactPolicy {
  kind: 'media' | 'audio' | 'image' | 'document' | 'generic';
  /** For files whose extension has no minimum of its own. */
  defaultMinBytes: number;
  /** The app is meant to write a text file, such as a table of videos. */
  acceptsText?: boolean;
  label: string;
}

interface ArtifactInfo {
  path: string;
  bytes: number;
  minBytes: number;
}

/** The files of a folder, by path. */
type ArtifactSnapshot = ReadonlyMap<string, FileFacts>;
type FileFacts = { size: number; mtimeMs: number };
type ArtifactLimits = Omit<ArtifactPolicy, 'label'>;

const KIB = 1024;
const genericPolicy: ArtifactLimits = { kind: 'generic', defaultMinBytes: 1 };
const policies: [RegExp, ArtifactLimits][] = [
  [
    // Not the media queries of style sheets.
    /视频|抖音|裁剪|剪辑|转码|\b(?:video|(?<!@)media(?!\s*=)|mp4|webm|mov|m4v|mkv|ffmpeg|yt-dlp)\b/i,
    { kind: 'media', defaultMinBytes: 100 * KIB },
  ],
  [/音频|朗读|\b(?:audio|mp3|m4a|wav)\b/i, { kind: 'audio', defaultMinBytes: 16 * KIB }],
  [/图片|照片|\b(?:image|png|jpe?g|gif|webp|svg)\b/i, { kind: 'image', defaultMinBytes: 512 }],
  [/压缩包|文档|\b(?:pdf|zip|archive)\b/i, { kind: 'document', defaultMinBytes: KIB }],
];

const textFormats =
  /\b(?:csv|tsv|json|txt|md|markdown|xml|html|srt|vtt|(?:text|log) files?|spreadsheet|subtitles)\b|文本|表格|字幕|日志文件/i;
const textExtensions = /^\.(?:txt|md|json|csv|tsv|xml|html|srt|vtt|log)$/;
const unfinishedExtensions = /^\.(?:tmp|lock|part|crdownload)$/;
const minBytesByExtension: [RegExp, number][] = [
  [/^\.(?:mp4|webm|mov|m4v|mkv)$/, 100 * KIB],
  [/^\.(?:mp3|m4a|wav|aac|ogg)$/, 16 * KIB],
  [/^\.(?:png|jpe?g|gif|webp|svg)$/, 512],
  [/^\.(?:pdf|zip|tar|gz|7z)$/, KIB],
  [textExtensions, 1],
];

/** The manifest and the handlers file, if they can be read. */
const readDeclarations = (workspace: string) =>
  ['manifest.json', 'handlers.json'].map((name) => {
    try {
      return readJsonRecord(workspace, name);
    } catch {
      return undefined;
    }
  });

export function appExpectsFileOutput(workspace: string): boolean {
  const [manifest, handlers] = readDeclarations(workspace);
  const capabilities = Array.isArray(manifest?.capabilities) ? manifest.capabilities : [];
  const writesFiles = /(?:^|[.:])filesystem$|host\.fs|appwrite|filewrite/i;
  const hasMembers = (value: unknown) =>
    typeof value === 'object' && Object.keys(value ?? {}).length > 0;
  return (
    capabilities.some((name) => writesFiles.test(String(name))) ||
    [manifest?.outputContract, handlers?.outputContract].some(hasMembers)
  );
}

/** The test cannot choose a file for such an app, and what it writes may lie in the user's folders. */
export function appWorksOnUserFiles(workspace: string): boolean {
  const reachesFiles = /\bfs\.(?:pick|bookmark|(?:read|write|list)\b)|type\s*=\s*["']?file\b/;
  return listAppFiles(workspace)
    .filter((path) => path.endsWith('.html') || isOwnScript(path))
    .some((path) => reachesFiles.test(readFileSync(join(workspace, path), 'utf8')));
}

/**
 * Whether the app speaks of text files, as in a button "Export CSV". Page code such as `JSON.parse`
 * says nothing about that.
 */
function describesTextFile(workspace: string, goal: string, page: string): boolean {
  const [manifest, handlers] = readDeclarations(workspace);
  const { name, description, outputContract } = manifest ?? {};
  const shownText = page.replace(/<(script|style)\b.*?(?:<\/\1>|$)|<[^<>]*>/gis, ' ');
  const purpose = [goal, name, description, outputContract, handlers?.outputContract, shownText];
  return textFormats.test(JSON.stringify(purpose));
}

export async function inferArtifactPolicy(
  workspace: string,
  goal: string,
  t: SelfTestTranslator,
): Promise<ArtifactPolicy> {
  const readStart = async (name: string) =>
    (await readFile(join(workspace, name), 'utf8').catch(() => '')).slice(0, 20_000);
  const files = await Promise.all(['manifest.json', 'handlers.json', 'index.html'].map(readStart));
  const text = [goal, ...files].join('\n');
  const policy = policies.find(([pattern]) => pattern.test(text))?.[1] ?? genericPolicy;
  const acceptsText = describesTextFile(workspace, goal, files[2] ?? '');
  const label = t(`artifact.${acceptsText ? 'generic' : policy.kind}`);
  return { ...policy, acceptsText, label };
}

/** Skips what can't be read, and follows no link to a folder. */
export async function snapshotArtifacts(folder: string): Promise<ArtifactSnapshot> {
  const files = new Map<string, FileFacts>();
  const visit = async (parent: string) => {
    for (const entry of await readdir(parent, { withFileTypes: true }).catch(() => [])) {
      const path = join(parent, entry.name);
      if (entry.isDirectory()) await visit(path);
      else
        await stat(path).then(
          (facts) => files.set(path, facts),
          () => {},
        );
    }
  };
  await visit(folder);
  return files;
}

/** Without the app's older files, which the copy gets for its programs. */
export async function listWrittenFiles(folder: string, sinceMs: number) {
  const files = folder ? await snapshotArtifacts(folder) : [];
  return [...files]
    .map(([path, { size, mtimeMs }]) => ({ path: relative(folder, path), size, mtimeMs }))
    .filter(({ mtimeMs }) => mtimeMs > sinceMs);
}

/**
 * The largest file that was written in between and that the policy accepts. A rewritten file counts:
 * from its second self-test on, an exporter only replaces the file of the first.
 */
export function newArtifactInfo(
  before: ArtifactSnapshot,
  after: ArtifactSnapshot,
  policy: ArtifactPolicy,
): ArtifactInfo | null {
  const wasWritten = ({ size, mtimeMs }: FileFacts, old?: FileFacts) =>
    !old || size > old.size || mtimeMs > old.mtimeMs;
  const [largest] = [...after]
    .filter(
      ([path, facts]) => wasWritten(facts, before.get(path)) && isArtifactCandidate(path, policy),
    )
    .map(([path, { size: bytes }]) => ({
      path,
      bytes,
      minBytes: minBytesForArtifact(path, policy),
    }))
    .filter(({ bytes, minBytes }) => bytes >= minBytes)
    .sort((a, b) => b.bytes - a.bytes);
  return largest ?? null;
}

function minBytesForArtifact(path: string, policy: ArtifactPolicy): number {
  const rule = minBytesByExtension.find(([pattern]) => pattern.test(extensionOf(path)));
  return rule?.[1] ?? policy.defaultMinBytes;
}

function isArtifactCandidate(path: string, { kind, acceptsText }: ArtifactPolicy): boolean {
  const extension = extensionOf(path);
  const wantsBinary = (kind === 'media' || kind === 'audio') && !acceptsText;
  return !unfinishedExtensions.test(extension) && !(wantsBinary && textExtensions.test(extension));
}

const extensionOf = (path: string) => extname(path).toLowerCase();
