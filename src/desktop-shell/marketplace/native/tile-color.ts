const ACCENTS = [
  '#5B8DEF',
  '#7C5BEF',
  '#EF5B8D',
  '#5BEFC2',
  '#EFB85B',
  '#8DEF5B',
  '#EF5B5B',
  '#5BC2EF',
] as const;

/** The colour itself if it is #RRGGBB, else a stable pick from the first non-empty seed. */
export function tileColor(color: string | undefined, ...otherSeeds: string[]): string {
  if (color && /^#[\da-f]{6}$/i.test(color)) return color;
  const seed = ([color, ...otherSeeds].find(Boolean) ?? '').slice(0, 32);
  let hash = 0;
  for (let at = 0; at < seed.length; at++) hash = (hash * 31 + seed.charCodeAt(at)) >>> 0;
  return ACCENTS[hash % ACCENTS.length] ?? ACCENTS[0];
}

/** Moves a #RRGGBB colour towards white or, with a negative percentage, towards black. */
export function shade(color: string, percent: number): string {
  return color.replace(/[\da-f]{2}/gi, (digits) => {
    const channel = Number.parseInt(digits, 16);
    const shaded = channel + ((percent > 0 ? 255 - channel : channel) * percent) / 100;
    return Math.round(shaded).toString(16).padStart(2, '0');
  });
}
