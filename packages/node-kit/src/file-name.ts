const maxLength = 120;

/** Windows lends these names to devices, whatever the extension. */
const deviceName = /^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** A safe base name for a file that comes from outside or is sent there. Never empty. */
export function sanitizeFileName(name: string, platform = process.platform): string {
  const baseName = name
    .replace(/[\p{Cc}\p{Bidi_Control}]/gu, '')
    .split(/[/\\]+/)
    .at(-1);
  const safe = (baseName ?? '')
    .replace(/[<>:"|?*]+/g, '_')
    .replace(/\.{2,}/g, '_')
    .trim();
  const short = shorten(safe) || 'attachment.bin';
  // Other programs of Windows could neither open nor delete such a file.
  return platform === 'win32'
    ? short.replace(/(?<![. ])[. ]+$/, '_').replace(deviceName, '$1_')
    : short;
}

/** Keeps the extension, without which no program would open the file. */
function shorten(name: string): string {
  if (name.length <= maxLength) return name;
  const [extension = ''] = /\.\w{1,10}$/.exec(name) ?? [];
  const stem = name.slice(0, maxLength - extension.length);
  // The cut may have split a surrogate pair.
  return stem.replace(/[\uD800-\uDBFF]$/, '') + extension;
}
