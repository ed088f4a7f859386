const DEFAULT_ICON_COLOR = '#7C6AF7';
const FALLBACK_ICON_COLORS = [
  DEFAULT_ICON_COLOR,
  '#0A84FF',
  '#D94A3A',
  '#C2410C',
  '#0891B2',
  '#DB2777',
  '#B45309',
  '#475569',
];

/** A stable colour for an app that has none. The seed is `<app id>:<display name>`. */
export function fallbackAppIconColor(seed = ''): string {
  let hash = 0;
  for (let at = 0; at < seed.length; at++) hash = (hash * 31 + seed.charCodeAt(at)) | 0;
  return FALLBACK_ICON_COLORS[Math.abs(hash) % FALLBACK_ICON_COLORS.length] ?? DEFAULT_ICON_COLOR;
}

/** Gives #RRGGBB for a hex colour or for a CSS variable with a hex fallback, else the default. */
export function normalizeColor(color: unknown): string {
  const text = typeof color === 'string' ? color.trim() : '';
  const match = /^#([\da-f]{6}|[\da-f]{3})$|,\s*#([\da-f]{6}|[\da-f]{3})\s*\)/i.exec(text);
  const digits = match?.[1] ?? match?.[2];
  if (!digits) return DEFAULT_ICON_COLOR;
  return `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`;
}

/** The two ends of a tile's gradient. */
export function gradientOf(color: unknown): [light: string, dark: string] {
  const shift = (amount: number) =>
    normalizeColor(color).replace(/[\da-f]{2}/gi, (channel) => {
      const value = Math.min(255, Math.max(0, Number.parseInt(channel, 16) + amount));
      return value.toString(16).padStart(2, '0');
    });
  return [shift(31), shift(-26)];
}
