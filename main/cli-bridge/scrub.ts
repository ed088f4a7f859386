// Apps control much of what the bridge reports. A terminal control sequence in it could clear the
// user's screen or forge a prompt, so every text is scrubbed on its way out.
// biome-ignore-all lint/suspicious/noControlCharactersInRegex: they are the subject
import { isRecord } from '../../contracts/records.ts';

const osc = /\x1b\].*?(?:\x07|\x1b\\)/gs;
const csi = /\x1b\[[0-?]*[ -/]*[@-~]/g;
const shortEscape = /\x1b[@-_]/g;
const controls = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g;

export function stripAnsi(text: string): string {
  // No OSC can end after the last terminator, and searching there would take quadratic time.
  const end = Math.max(text.lastIndexOf('\x07'), text.lastIndexOf('\x1b\\') + 1) + 1;
  return (text.slice(0, end).replace(osc, '') + text.slice(end))
    .replace(csi, '')
    .replace(shortEscape, '')
    .replace(controls, '');
}

/** A copy of plain JSON data with its texts scrubbed at every depth. */
export function sanitizeOutput(value: unknown): unknown {
  if (typeof value === 'string') return stripAnsi(value);
  if (Array.isArray(value)) return value.map(sanitizeOutput);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, sanitizeOutput(item)]),
  );
}
