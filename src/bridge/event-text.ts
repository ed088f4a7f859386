// Extracts display text and markers from engine events.

/** A short description of a tool's target: a file name, query, URL or command. */
export function extractToolDetail(input: unknown): string {
  if (typeof input === 'string') return input.slice(0, 100);
  if (!input || typeof input !== 'object') return '';
  const fields = input as Record<string, unknown>;
  const path = fields.path || fields.filePath;
  if (typeof path === 'string') return path.slice(path.lastIndexOf('/') + 1);
  if (typeof fields.query === 'string') return fields.query.slice(0, 60);
  if (typeof fields.url === 'string') return fields.url.slice(0, 80);
  if (typeof fields.command === 'string') {
    const args = Array.isArray(fields.args) ? fields.args.join(' ') : '';
    return `${fields.command} ${args}`.slice(0, 80);
  }
  return '';
}

/** The language whose runtime a tool result reports as not installed. */
export function missingRuntime(summary: string): 'python' | 'node' | undefined {
  const start = summary.slice(0, 80);
  if (!start.startsWith('{"status":"runtime_not_found"')) return undefined;
  if (start.includes('"language":"python"')) return 'python';
  return start.includes('"language":"node"') ? 'node' : undefined;
}

export interface FoundMarker {
  name: 'KIVO_APP_READY' | 'KIVO_STEP' | 'KIVO_PAUSE' | 'KIVO_PROBE' | 'KIVO_PLATFORM_REPORT';
  payload: string;
}

/** Returns the complete markers, and the tail of the text that may start another one. */
export function findAppMarkers(text: string): { markers: FoundMarker[]; rest: string } {
  const markers: FoundMarker[] = [];
  let position = 0;
  for (;;) {
    const start = text.indexOf('<!--', position);
    // The last three characters may be the beginning of "<!--".
    if (start < 0) return { markers, rest: text.slice(position).slice(-3) };
    const end = text.indexOf('-->', start);
    if (end < 0) return { markers, rest: text.slice(start) };
    const match =
      /^<!--(KIVO_APP_READY|KIVO_STEP|KIVO_PAUSE|KIVO_(?:PROBE|PLATFORM_REPORT)(?=:)):?/.exec(
        text.slice(start, start + 25),
      );
    if (match) {
      const name = match[1] as FoundMarker['name'];
      markers.push({ name, payload: text.slice(start + match[0].length, end) });
    }
    position = end + 3;
  }
}
