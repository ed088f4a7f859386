/** A position in one event stream of a debug run, written as `run:stream:seq`. */
interface StreamCursor {
  run_id: string;
  stream: string;
  seq: number;
}

export function formatStreamCursor(runId: string, stream: string, seq: number): string {
  if (!runId || runId.includes(':')) throw new Error(`Invalid run_id in cursor: "${runId}"`);
  if (!stream || stream.includes(':')) throw new Error(`Invalid stream in cursor: "${stream}"`);
  if (!Number.isInteger(seq) || seq < 0) throw new Error(`Invalid seq in cursor: ${seq}`);
  return `${runId}:${stream}:${seq}`;
}

export function parseStreamCursor(value: unknown): StreamCursor | undefined {
  const match = typeof value === 'string' ? /^([^:]+):([^:]+):(\d+)$/.exec(value) : null;
  const [, run_id, stream, seq] = match ?? [];
  return run_id && stream ? { run_id, stream, seq: Number(seq) } : undefined;
}
