// The first module of the main process: a log that exists before anything can go wrong. It uses
// only files, paths and the process itself, so loading it cannot fail.
import { appendFileSync, mkdirSync, readFileSync, renameSync, statSync } from 'node:fs';
import { release } from 'node:os';
import { join, resolve } from 'node:path';
import { getUserDataDir } from './paths.ts';

type BootLogLevel = 'INFO' | 'WARN' | 'ERROR';

/** What quit tracing needs of the desktop. */
interface QuittableDesktop {
  quit(exitCode?: number): Promise<void>;
  on(event: 'before-quit' | 'will-quit', listener: () => void): unknown;
}

const MAX_LOG_BYTES = 2 * 1024 * 1024;
const KEEP_ROTATED = 3;

let logPath = '';
let state: 'new' | 'ready' | 'failed' = 'new';
let initialized = false;
let quitTracingInstalled = false;

export function initializeBootDiagnostics(): void {
  if (initialized) return;
  initialized = true;
  startLogger();
  // Writes to a closed terminal fail; unhandled, each failure would be logged and fail again.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  // These two listeners log the error and keep the process running.
  process.on('uncaughtException', (error) => reportUncaught('uncaughtException', error));
  process.on('unhandledRejection', (reason) => reportUncaught('unhandledRejection', reason));
  process.on('exit', (code) => bootLog(`process exit, code ${code}`, 'ERROR'));
  const facts = {
    pid: process.pid,
    platform: process.platform,
    arch: process.arch,
    osRelease: release(),
    node: process.versions.node,
    desktopRuntime: readRuntimeVersion(),
    // Unknown until the browser is up; the "desktop ready" line has it.
    browserEngine: null,
    execPath: process.execPath,
    cwd: process.cwd(),
    argv: process.argv,
  };
  bootLog(`boot-diagnostics initialized — ${JSON.stringify(facts)}`);
}

/**
 * Appends one line to the boot log. It also goes to the console when the log cannot be written, or
 * with `KIVOSTRELL_VERBOSE=1`. Never throws.
 */
export function bootLog(message: string, level: BootLogLevel = 'INFO'): void {
  startLogger();
  const line = `[${new Date().toISOString()}] [${level}] ${message}`;
  if (appendToLog(line) && process.env.KIVOSTRELL_VERBOSE !== '1') return;
  if (level === 'ERROR') console.error(line);
  else if (level === 'WARN') console.warn(line);
  else console.log(line);
}

function appendToLog(line: string): boolean {
  if (state !== 'ready') return false;
  try {
    // Only a synchronous write still reaches the disk while the process exits.
    appendFileSync(logPath, `${line}\n`);
    return true;
  } catch {
    return false;
  }
}

function reportUncaught(kind: string, error: unknown): void {
  bootLog(`${kind} — ${describeError(error)}`, 'ERROR');
  console.error(`KivoStrell hit an unexpected error: ${describeError(error).split('\n')[0]}`);
}

/** Empty when the folder of the log cannot be made. */
export function getBootLogPath(): string {
  startLogger();
  return logPath;
}

/** Records who asks the program to end: each request is logged with its caller's stack. */
export function installQuitTracing(desktop: QuittableDesktop): void {
  if (quitTracingInstalled) return;
  quitTracingInstalled = true;

  const quit = desktop.quit.bind(desktop);
  desktop.quit = (exitCode) => {
    bootLog(`quit requested, code ${exitCode ?? 0}\n${callerStack()}`, 'WARN');
    return quit(exitCode);
  };
  const exit = process.exit.bind(process);
  process.exit = (code) => {
    bootLog(`process.exit requested, code ${code ?? 0}\n${callerStack()}`, 'WARN');
    return exit(code);
  };

  desktop.on('before-quit', () => bootLog('event: before-quit (defaultPrevented=false)', 'WARN'));
  desktop.on('will-quit', () => {
    bootLog('event: will-quit (defaultPrevented=false)', 'WARN');
    process.once('exit', (code) => bootLog(`event: quit exitCode=${code}`, 'WARN'));
  });
}

function startLogger(): void {
  if (state !== 'new') return;
  try {
    const folder = resolve(getUserDataDir(), 'logs');
    mkdirSync(folder, { recursive: true });
    logPath = join(folder, 'boot.log');
    state = 'ready';
  } catch {
    state = 'failed';
    return;
  }
  rotate();
}

function rotate(): void {
  try {
    if (statSync(logPath).size <= MAX_LOG_BYTES) return;
    for (let number = KEEP_ROTATED; number >= 1; number--) {
      moveIfThere(number === 1 ? logPath : `${logPath}.${number - 1}`, `${logPath}.${number}`);
    }
  } catch {
    // No log yet, or one that cannot be moved: go on with the file as it is.
  }
}

function moveIfThere(from: string, to: string): void {
  try {
    renameSync(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

export function describeError(value: unknown): string {
  if (value instanceof Error) {
    return `${value.name}: ${value.message}\n${value.stack ?? '(no stack)'}`;
  }
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/** The caller's stack, without the error message and this function's frame. */
function callerStack(): string {
  return (new Error().stack ?? '').split('\n').slice(2, 12).join('\n');
}

function readRuntimeVersion(): string | null {
  try {
    const file = new URL('../../packages/desktop-runtime/package.json', import.meta.url);
    return JSON.parse(readFileSync(file, 'utf8')).version;
  } catch {
    return null;
  }
}

initializeBootDiagnostics();
