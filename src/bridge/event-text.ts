// Extracts display text from engine events.

/** A short description of a tool's target: a file name, query, URL or command. */
export function extractToolDetail(input: unknown): string {
  if (typeof input === 'string') return input.slice(0, 100);
  if (!input || typeof input !== 'object') return '';
  const fields = input as Record<string, unknown>;
  const path = fields.path || fields.filePath;
  if (typeof path === 'string') return path.split(/[/\\]/).at(-1) ?? '';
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
