import { isOneOf, isRecord } from '../records.ts';
import { parseJson } from './grammar.ts';

/** Opens a control line that the desktop writes to the standard input of an app's server. */
export const KIVO_SIGNAL_PREFIX = '__KIVO_SIGNAL__\t';

const SIGNAL_OPERATIONS = ['reload_capabilities', 'shutdown'] as const;

interface ControlSignal {
  op: (typeof SIGNAL_OPERATIONS)[number];
  data?: Record<string, unknown>;
}

export function parseSignalLine(line: string): ControlSignal | undefined {
  if (!line.startsWith(KIVO_SIGNAL_PREFIX)) return undefined;
  const signal = parseJson(line.slice(KIVO_SIGNAL_PREFIX.length).trimEnd());
  if (!isRecord(signal) || !isOneOf(SIGNAL_OPERATIONS, signal.op)) return undefined;
  if (signal.data === undefined) return { op: signal.op };
  return isRecord(signal.data) ? { op: signal.op, data: signal.data } : undefined;
}
