import { ownValue } from '../records.ts';

const MIB = 1024 * 1024;
const maxWriteMiB = 50;

/** The error message for an invalid file write request, or undefined. */
export function validateFileWriteContent({
  content,
  encoding,
}: {
  content?: unknown;
  encoding?: unknown;
}): string | undefined {
  if (typeof content !== 'string') return 'content is required';
  const form = encoding || 'utf-8';
  if (form !== 'utf-8' && form !== 'base64') return 'encoding must be "utf-8" or "base64"';
  const bytes =
    form === 'base64' ? Math.ceil(content.length * 0.75) : new TextEncoder().encode(content).length;
  if (bytes <= maxWriteMiB * MIB) return undefined;
  return `content size ${(bytes / MIB).toFixed(1)}MB exceeds ${maxWriteMiB}MB limit`;
}

export const MIME_BY_EXTENSION: Readonly<Record<string, string>> = {
  '.txt': 'text/plain',
  '.json': 'application/json',
  '.csv': 'text/csv',
  '.xml': 'application/xml',
  '.html': 'text/html',
  '.htm': 'text/html',
  '.css': 'text/css',
  '.js': 'application/javascript',
  '.ts': 'text/typescript',
  '.md': 'text/markdown',
  '.toml': 'application/toml',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.pdf': 'application/pdf',
  '.zip': 'application/zip',
  '.sql': 'application/sql',
  '.yaml': 'application/x-yaml',
  '.yml': 'application/x-yaml',
};

/** `extension` includes the dot. */
export function mimeTypeForExtension(extension: string): string {
  return ownValue(MIME_BY_EXTENSION, extension.toLowerCase()) ?? 'application/octet-stream';
}
