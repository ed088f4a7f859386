import { extname } from 'node:path';

/**
 * An upload's display name and a name that is safe on every file system. Undefined if the given
 * name is unusable.
 */
export function canonicalUploadFileName(
  fileName: string,
  now = Date.now(),
): { originalName: string; safeFileName: string } | undefined {
  const originalName = (
    fileName
      .replaceAll('\0', '')
      .split(/[/\\]+/)
      .at(-1) ?? ''
  )
    .normalize('NFKC')
    .replace(/\.{2,}/g, '_')
    .trim();
  if (originalName === '') return undefined;

  const extension = /^\.[A-Za-z0-9]{1,12}$/.exec(extname(originalName))?.[0] ?? '';
  const slug = originalName
    .slice(0, originalName.length - extension.length)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 96);
  const safeFileName = `${now}-${slug || 'upload'}${extension.toLowerCase()}`;
  return { originalName, safeFileName };
}
