// Computes signatures that identify repeats of an error, and strips non-app frames from stacks.
import type { ErrorSample } from '../../contracts/log-events.ts';

/** A stack frame that contains one of these belongs to the system or to a tool. */
const foreignFrames = [
  // The script runtime
  '(node:',
  ' node:',
  '/node_modules/',
  'internal/bootstrap/',
  'internal/modules/',
  'internal/timers',
  // Extensions and developer tools
  'chrome-extension://',
  'chrome-devtools://',
  'devtools://',
  // Bundlers
  'webpack://',
  'webpack-internal://',
  '/@vite/',
  '/@react-refresh',
  // The window runtime
  '/desktop-runtime/',
];

const uuid = /[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/gi;
const longHex = /\b[0-9a-f]{8,}\b/gi;

export function buildSignature(sample: ErrorSample, appRev: number): string {
  if (sample.kind === 'csp_violation') {
    const { directive = '?', blockedURL, resourceType = '?' } = sample;
    return `csp|${directive}|${hostOf(blockedURL)}|${resourceType}`;
  }
  const frames = topFrames(sample.stack, 3).map(normalizeFrame).join(' ');
  // With the revision in it, an error that survives a fix counts as a new one.
  return `${sample.kind}|${normalizeMessage(sample.message)}|${frames}|rev${appRev}`;
}

/** The stack without foreign frames; its header and its other lines stay. */
export function cleanStack(stack: string | undefined): string {
  if (!stack) return '';
  const lines = stack.split('\n');
  const kept = lines.filter((line) => !isForeignFrame(line));
  if (kept.length < lines.length && kept.length < 4) {
    kept.push('    [stack cleaned — some frames filtered as internal]');
  }
  return kept.join('\n');
}

function topFrames(stack: string | undefined, count: number): string[] {
  const frames: string[] = [];
  for (const line of stack?.split('\n') ?? []) {
    if (frames.length >= count) break;
    const frame = line.trim();
    const isHeader = frames.length === 0 && !/^(?:at |@)/.test(frame);
    if (!isHeader && !isForeignFrame(line)) frames.push(frame);
  }
  return frames;
}

/** Drops the app's location and small line shifts from a stack frame. */
export function normalizeFrame(frame: string): string {
  return frame
    .trim()
    .replace(/(?:file|https?):\/\/[^\s)]*\//g, '')
    .replace(/blob:[^\s)]{0,300}\//g, 'blob:')
    .replace(/:(\d+):(\d+)/g, (_, line, column) => `:${firstLineOfTen(Number(line))}:${column}`)
    .replace(uuid, '#uuid')
    .replace(longHex, '#hash');
}

/** Drops what varies between occurrences: ids, quoted values, long numbers. */
export function normalizeMessage(message: string): string {
  return message
    .trim()
    .replace(uuid, '#uuid')
    .replace(longHex, '#hash')
    .replace(/'[^']{4,}'/g, "'#'")
    .replace(/"[^"]{4,}"/g, '"#"')
    .replace(/\b\d{6,}\b/g, '#num');
}

function isForeignFrame(line: string): boolean {
  const text = line.trim();
  const isFrame = text.startsWith('at ') || /\sat\s/.test(text) || text.includes('@');
  return isFrame && foreignFrames.some((part) => text.includes(part));
}

function firstLineOfTen(line: number): number {
  return Math.floor((line - 1) / 10) * 10 + 1;
}

function hostOf(address: string | undefined): string {
  return (address && URL.parse(address)?.host) || 'inline';
}
