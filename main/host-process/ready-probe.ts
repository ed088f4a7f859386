// Tells when a daemon is usable: it has printed a pattern, or its port accepts connections.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { connect } from 'node:net';
import type { ManifestProcessLifecycle } from '../../contracts/manifest/types.ts';

export type ReadyCondition = NonNullable<ManifestProcessLifecycle['ready_condition']>;
type ReadyOutcome = 'stdout_regex' | 'port_check';

const probeIntervalMs = 250;
const defaultTimeoutMs = 30_000;

/** Only observes: a daemon that doesn't become ready keeps running. */
export async function startReadyProbe(
  child: ChildProcessWithoutNullStreams,
  { stdout_regex, port_check, timeout_ms = defaultTimeoutMs }: ReadyCondition,
  signal: AbortSignal,
): Promise<ReadyOutcome> {
  if (!stdout_regex && !port_check) throw new Error('READY_NO_TRIGGER');
  if (signal.aborted) throw new Error('READY_ABORTED');
  const { promise, resolve, reject } = Promise.withResolvers<ReadyOutcome>();
  const matches = stdout_regex ? compile(stdout_regex) : () => false;
  const onData = (chunk: Buffer) => matches(chunk.toString()) && resolve('stdout_regex');
  const onExit = (code: number | null) => reject(new Error(`READY_PROC_EXITED_code=${code}`));
  const onAbort = () => reject(new Error('READY_ABORTED'));
  const knock = () => port_check && tryPort(port_check, () => resolve('port_check'));

  const timer = setTimeout(() => reject(new Error('READY_TIMEOUT')), timeout_ms);
  const interval = setInterval(knock, probeIntervalMs);
  for (const pipe of [child.stdout, child.stderr]) pipe.on('data', onData);
  child.on('exit', onExit);
  signal.addEventListener('abort', onAbort);
  try {
    knock();
    return await promise;
  } finally {
    clearTimeout(timer);
    clearInterval(interval);
    for (const pipe of [child.stdout, child.stderr]) pipe.off('data', onData);
    child.off('exit', onExit);
    signal.removeEventListener('abort', onAbort);
  }
}

/** A pattern that doesn't compile is matched as plain text. */
function compile(pattern: string): (text: string) => boolean {
  try {
    const expression = new RegExp(pattern);
    return (text) => expression.test(text);
  } catch {
    return (text) => text.includes(pattern);
  }
}

function tryPort(port: number, onOpen: () => void): void {
  const socket = connect({ host: '127.0.0.1', port, timeout: probeIntervalMs }, onOpen);
  for (const event of ['connect', 'error', 'timeout']) socket.on(event, () => socket.destroy());
}
