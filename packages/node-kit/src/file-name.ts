const maxLength = 120;

/** A safe base name for a file that comes from outside or is sent there. Never empty. */
export function sanitizeFileName(name: string): string {
  const baseName = name
    .replace(/\p{Cc}/gu, '')
    .split(/[/\\]+/)
    .at(-1);
  const safe = (baseName ?? '')
    .replace(/[<>:"|?*]+/g, '_')
    .replace(/\.{2,}/g, '_')
    .trim()
    .slice(0, maxLength)
    // The cut may have split a surrogate pair.
    .replace(/[\uD800-\uDBFF]$/, '');
  return safe || 'attachment.bin';
}
