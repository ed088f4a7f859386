// Where a file that the agent saves goes, and when the user must approve. The agent only suggests
// a name.
import { createHash } from 'node:crypto';
import { extname, join } from 'node:path';
import { sanitizeFileName } from '@kivostrell/node-kit/file-name';
import { resolveCollisionFreePath } from '../../app-views/downloads.ts';

const DANGEROUS_EXTENSIONS = /^\.(?:app|bat|cmd|command|dmg|exe|jar|msi|pkg|ps1|scr|sh)$/;
const SAFE_EXTENSIONS = /^\.(?:csv|docx|jpeg|jpg|json|pdf|png|pptx|txt|webp|xlsx)$/;
const MAX_NAME_BYTES = 255;

export type SaveTo = 'default_dir' | 'user_pick';

export interface BrowserArtifactPathRequest {
  rootDir: string;
  requestedName?: string;
  fallbackName: string;
  saveTo: SaveTo;
  forceExtension?: string;
  /** With its dot. */
  requestedExtension?: string;
  /** Asks the user even for the default folder. */
  alwaysConfirm?: boolean;
  crossOrigin?: boolean;
}

export interface BrowserArtifactPathDecision {
  rootDir: string;
  /** Without a collision suffix. */
  name: string;
  finalPath: string;
  dangerLevel: 'safe' | 'unknown' | 'dangerous';
  /** Present if the user must approve. */
  confirmReason?: 'USER_PICK' | 'EXT_MISMATCH' | 'DANGEROUS_EXT' | 'CROSS_ORIGIN_DOWNLOAD';
}

export const extensionOf = (name: string) => extname(name).toLowerCase();

export function resolveBrowserArtifactPath(
  request: BrowserArtifactPathRequest,
): BrowserArtifactPathDecision {
  const { rootDir, requestedName = '', fallbackName, forceExtension, requestedExtension } = request;
  const sanitized = sanitizeBrowserArtifactFileName(requestedName, fallbackName);
  const name = forceExtension ? ensureExtension(sanitized, forceExtension) : sanitized;
  const isUserPick = request.saveTo === 'user_pick';
  const finalPath = isUserPick ? join(rootDir, name) : resolveCollisionFreePath(rootDir, name);
  const dangerLevel = classifyBrowserArtifactName(name);
  const reasons = [
    ['USER_PICK', isUserPick || request.alwaysConfirm],
    ['EXT_MISMATCH', requestedExtension && requestedExtension.toLowerCase() !== extensionOf(name)],
    ['DANGEROUS_EXT', dangerLevel !== 'safe'],
    ['CROSS_ORIGIN_DOWNLOAD', request.crossOrigin],
  ] as const;
  const confirmReason = reasons.find(([, holds]) => holds)?.[0];
  return { rootDir, name, finalPath, dangerLevel, confirmReason };
}

function classifyBrowserArtifactName(name: string) {
  if (DANGEROUS_EXTENSIONS.test(extensionOf(name))) return 'dangerous';
  return SAFE_EXTENSIONS.test(extensionOf(name)) ? 'safe' : 'unknown';
}

/** A single path component that is not hidden, so it cannot leave its folder. */
function sanitizeBrowserArtifactFileName(suggested: string, fallback: string): string {
  const clean = (text: string) =>
    text.trim() &&
    sanitizeFileName(text.trim().replace(/(?<![/\\])[/\\]+$/, ''))
      .replace(/^[.\s]+/, '')
      .trim();
  const name = clean(suggested) || clean(fallback) || 'download';
  if (Buffer.byteLength(name) <= MAX_NAME_BYTES) return name;

  const extension = extname(name);
  const ending = `-${createHash('sha256').update(name).digest('hex').slice(0, 8)}${extension}`;
  const stem = [...name.slice(0, name.length - extension.length)];
  while (stem.length > 1 && Buffer.byteLength(stem.join('') + ending) > MAX_NAME_BYTES) stem.pop();
  return stem.join('') + ending;
}

export function ensureExtension(name: string, extension: string): string {
  return extensionOf(name) === extension ? name : name.replace(/(?<!\.)\.+$/, '') + extension;
}
