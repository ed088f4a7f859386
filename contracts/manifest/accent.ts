/** An app's own colour. Only a hex colour counts: it ends up in styles. */
export function accentOf(manifest: { color?: unknown } | undefined): string | undefined {
  const color = String(manifest?.color ?? '').trim();
  return /^#[\da-f]{3,8}$/i.test(color) ? color : undefined;
}
