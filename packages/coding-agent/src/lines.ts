import type { Readable } from 'node:stream';

/**
 * Reads one JSON object per line and skips all other lines. `readline` is no use here: it also
 * splits at U+2028 and U+2029, which JSON strings may hold unescaped.
 */
export function onJsonLines(stream: Readable, listener: (value: object) => void): void {
  let partialLine = '';
  const take = (line: string) => {
    const value = parse(line);
    if (typeof value === 'object' && value !== null) listener(value);
  };
  stream.setEncoding('utf8');
  stream.on('data', (chunk: string) => {
    const lines = chunk.split('\n');
    lines[0] = partialLine + lines[0];
    partialLine = lines.pop() ?? '';
    for (const line of lines) take(line);
  });
  stream.on('end', () => take(partialLine));
}

export const toJsonLine = (value: object) => `${JSON.stringify(value)}\n`;

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
