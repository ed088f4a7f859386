// Forwards the shell's own console to the main process, truncated so that no object floods it.
import { desktopAPI } from './desktop-api.ts';

type ConsoleMethod = 'log' | 'info' | 'warn' | 'error' | 'debug';

const capturedMethods: Record<string, readonly ConsoleMethod[]> = {
  off: [],
  error: ['error'],
  warn: ['warn', 'error'],
  all: ['log', 'info', 'warn', 'error', 'debug'],
};
const MAX_ARGS = 10;
const MAX_DEPTH = 3;
const MAX_ARG_SIZE_BYTES = 10 * 1024;
const MAX_ENTRIES = 20;

let isInstalled = false;

export async function installConsoleCapture(): Promise<void> {
  if (isInstalled) return;
  isInstalled = true;
  const forward = desktopAPI()?.logConsoleCapture;
  if (!forward) return;
  for (const method of capturedMethods[await readLevel()] ?? []) {
    const write = console[method].bind(console);
    console[method] = (...args: unknown[]) => {
      write(...args);
      try {
        forward(method, forwardedItems(args));
      } catch {
        // The line has been written to the console anyway.
      }
    };
  }
}

async function readLevel(): Promise<string> {
  try {
    const level = (await desktopAPI()?.flagsGet?.())?.CONSOLE_CAPTURE_LEVEL;
    return level && Object.hasOwn(capturedMethods, level) ? level : 'error';
  } catch {
    return 'error';
  }
}

export function forwardedItems(args: readonly unknown[]): unknown[] {
  const items = args.slice(0, MAX_ARGS).map((arg) => truncate(arg, 0, new Set()));
  if (args.length > MAX_ARGS) items.push(`[truncated:${args.length - MAX_ARGS} more args]`);
  let total = 0;
  const overflow = items.findIndex((item) => {
    total += sizeOf(item);
    return total > MAX_ARG_SIZE_BYTES * MAX_ARGS;
  });
  return overflow < 0 ? items : [...items.slice(0, overflow), '[truncated:total-size]'];
}

function truncate(value: unknown, depth: number, seen: Set<object>): unknown {
  if (typeof value === 'string') {
    return value.length > MAX_ARG_SIZE_BYTES
      ? `${value.slice(0, MAX_ARG_SIZE_BYTES)}…[truncated:${value.length} bytes]`
      : value;
  }
  if (typeof value === 'symbol' || typeof value === 'function') return `[${typeof value}]`;
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Error) {
    const { name, message, stack } = value;
    return {
      name,
      message: truncate(message, depth + 1, seen),
      stack: stack && truncate(stack, depth + 1, seen),
    };
  }
  if (depth >= MAX_DEPTH) return '[truncated:max-depth]';
  if (seen.has(value)) return '[truncated:cycle]';
  seen.add(value);
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ENTRIES).map((entry) => truncate(entry, depth + 1, seen));
  }
  const record: Record<string, unknown> = {};
  const keys = Object.keys(value);
  for (const key of keys.slice(0, MAX_ENTRIES)) {
    record[key] = truncate((value as Record<string, unknown>)[key], depth + 1, seen);
  }
  if (keys.length > MAX_ENTRIES) record['…'] = '[truncated:max-keys]';
  return record;
}

function sizeOf(item: unknown): number {
  if (typeof item === 'string') return item.length;
  try {
    return JSON.stringify(item)?.length ?? 0;
  } catch {
    return '[unserializable]'.length;
  }
}
