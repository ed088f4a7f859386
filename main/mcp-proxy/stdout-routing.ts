// An app's server shares its standard output between JSON-RPC, messages to its view, and log text.
import { KIVO_SIGNAL_PREFIX } from '../../contracts/markers/control-signal.ts';
import { isRecord } from '../../contracts/records.ts';

const KIVO_IPC_PREFIX = '__KIVO_IPC__\t';

export interface KivoIpcPayload {
  ch: string;
  op: 'notify' | 'ui';
  data: unknown;
}

type KivoIpcRoutingResult =
  | { kind: 'quarn_ipc'; payload: KivoIpcPayload }
  | { kind: 'mcp_line'; raw: string }
  | {
      kind: 'warn';
      reason: 'empty_line' | 'quarn_ipc_not_json' | 'quarn_ipc_invalid_shape' | 'unclassifiable';
      raw: string;
    };

export function classifyLine(raw: string): KivoIpcRoutingResult {
  if (/^\s*[{[]/.test(raw)) return { kind: 'mcp_line', raw };
  if (!raw.startsWith(KIVO_IPC_PREFIX)) {
    return { kind: 'warn', reason: raw.trim() ? 'unclassifiable' : 'empty_line', raw };
  }
  try {
    const payload: unknown = JSON.parse(raw.slice(KIVO_IPC_PREFIX.length));
    return isIpcPayload(payload)
      ? { kind: 'quarn_ipc', payload }
      : { kind: 'warn', reason: 'quarn_ipc_invalid_shape', raw };
  } catch {
    return { kind: 'warn', reason: 'quarn_ipc_not_json', raw };
  }
}

function isIpcPayload(value: unknown): value is KivoIpcPayload {
  if (!isRecord(value) || typeof value.ch !== 'string') return false;
  return (value.op === 'notify' || value.op === 'ui') && 'data' in value;
}

/** A control line for a server's standard input. */
export function buildSignal(op: string, data: unknown = {}): string {
  return `${KIVO_SIGNAL_PREFIX}${JSON.stringify({ op, data })}\n`;
}

export class StdoutLineBuffer {
  #tail = '';

  /** The length of the unfinished line. */
  get heldLength(): number {
    return this.#tail.length;
  }

  /** Returns the lines that the chunk completes. Only the chunk is searched, however long the line. */
  push(chunk: string): string[] {
    const lines = chunk.split('\n');
    lines[0] = this.#tail + lines[0];
    this.#tail = lines.pop() ?? '';
    return lines;
  }

  flush(): string | null {
    const tail = this.#tail;
    this.#tail = '';
    return tail || null;
  }
}
