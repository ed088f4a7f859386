import { LOG_TYPES } from '../cli-bridge/messages.ts';

/**
 * Whether this names a file inside a package: relative, with "/" between its parts. Manifest check,
 * packer and unpacker share this rule, so what one writes the others accept.
 */
export function isPackagePath(value: unknown): value is string {
  if (typeof value !== 'string' || /[\\\0]|^[A-Za-z]:/.test(value)) return false;
  const hasEmptyOrDotPart = /(?:^|\/)\.{0,2}(?:\/|$)/.test(value);
  return !hasEmptyOrDotPart;
}

/** Files that an app writes at run time, excluded from packages. Folders end in "/". */
const V2_RUNTIME_STRIPPED_PATHS: readonly string[] = [
  'logs/',
  'partition/',
  'runtime/',
  ...LOG_TYPES.map((name) => `${name}.jsonl`),
  'debug-audit.jsonl',
  'app-health.json',
  'dna.db-wal',
  'dna.db-shm',
  'share-storage.db',
  'share-storage.db-wal',
  'share-storage.db-shm',
];

export function isRuntimeStripped(path: string): boolean {
  return V2_RUNTIME_STRIPPED_PATHS.some((stripped) =>
    stripped.endsWith('/') ? path.startsWith(stripped) : path === stripped,
  );
}

/** The author's configuration, prompts and conversations, which older apps keep among their files. */
const authoringRecords = /^((setup|setup-state|session|devlog|dna|kivo)\.json|dna\.db)/i;
/** What an app's server writes or reads beside its code. */
const serverFiles =
  /\.((db|sqlite3?)(-wal|-shm|-journal)?|log|env|key|p12|pfx)$|(^|\/)(secrets?|credentials)\.json$/i;

/** Whether nobody else may get this file of an app, be it in a published package or through a link. */
export const isPrivateFile = (path: string): boolean =>
  authoringRecords.test(path) || serverFiles.test(path);
