// WCAG 2 contrast of CSS colours, in the forms that a page reports them.

export const MIN_CONTROL_TEXT_CONTRAST = 4.5;

/** Red, green and blue, each from 0 to 255. */
type Rgb = [number, number, number];

/** From 1 to 21; null if either colour can't be parsed. */
export function contrastRatio(foreground: string, background: string): number | null {
  const [text, surface] = [parseCssColor(foreground), parseCssColor(background)];
  if (!text || !surface) return null;
  const both = [luminance(text), luminance(surface)];
  return (Math.max(...both) + 0.05) / (Math.min(...both) + 0.05);
}

/** Knows hex, rgb(), oklch(), white and black. Alpha is ignored. */
function parseCssColor(color: string): Rgb | null {
  const text = color.trim().toLowerCase();
  if (text === 'white') return [255, 255, 255];
  if (text === 'black') return [0, 0, 0];

  const [, hex] = /^#([\da-f]{3}|[\da-f]{6})$/.exec(text) ?? [];
  if (hex) {
    const digits = hex.length === 3 ? hex.replace(/./g, '$&$&') : hex;
    return [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16)) as Rgb;
  }
  const [, rgb] = /rgba?\(([^()]*)\)/.exec(text) ?? [];
  if (rgb === undefined) return parseOklch(text);
  const parts = rgb.trim().split(/[\s,/]+/);
  const channels = [0, 1, 2].map((index) => parseCssNumberOrPercent(parts[index], 255));
  return channels.includes(undefined) ? null : ((channels as number[]).map(clampByte) as Rgb);
}

function parseOklch(text: string): Rgb | null {
  const [, inner = ''] = /oklch\(([^()/]*)(?:\/[^()]*)?\)/.exec(text) ?? [];
  const parts = inner.trim().split(/\s+/);
  const [given, chroma] = [0, 1].map((index) => parseCssNumberOrPercent(parts[index], 1));
  if (given === undefined || chroma === undefined) return null;
  const lightness = given > 1 ? given / 100 : given;
  const hue = parseHueRadians(parts[2] ?? '0');
  const [a, b] = [chroma * Math.cos(hue), chroma * Math.sin(hue)];

  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    linearSrgbToByte(4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s),
    linearSrgbToByte(-1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s),
    linearSrgbToByte(-0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s),
  ];
}

function parseCssNumberOrPercent(text: string | undefined, scale: number): number | undefined {
  if (!text) return undefined;
  const value = text.endsWith('%') ? (Number(text.slice(0, -1)) / 100) * scale : Number(text);
  return Number.isFinite(value) ? value : undefined;
}

function parseHueRadians(text: string): number {
  const value = Number.parseFloat(text) || 0;
  if (text.endsWith('turn')) return value * 2 * Math.PI;
  if (text.endsWith('grad')) return (value * Math.PI) / 200;
  return text.endsWith('rad') ? value : (value * Math.PI) / 180;
}

function linearSrgbToByte(linear: number): number {
  return clampByte(
    255 * (linear <= 0.0031308 ? 12.92 * linear : 1.055 * linear ** (1 / 2.4) - 0.055),
  );
}

const clampByte = (value: number) => Math.round(Math.max(0, Math.min(value, 255)));

function luminance(color: Rgb): number {
  const [red, green, blue] = color
    .map((value) => value / 255)
    .map((c) => (c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4)) as Rgb;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
