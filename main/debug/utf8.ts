export const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value) ?? '');

export function snapDownToCharBoundary(bytes: Buffer, offset: number): number {
  let at = Math.min(offset, bytes.length);
  while (at > 0 && ((bytes[at] ?? 0) & 0xc0) === 0x80) at--;
  return at;
}

/** A text that is too long ends in "…", which counts towards the limit. */
export function cutToBytes(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text);
  if (bytes.length <= maxBytes) return text;
  return `${bytes.toString('utf8', 0, snapDownToCharBoundary(bytes, maxBytes - 3))}…`;
}
