// The agent's only access to an app's stable copy: one file per call, rate-limited and audited.
import { readFile, stat } from 'node:fs/promises';

const MAX_READ_MAIN_FILE_BYTES = 512 * 1024;

export interface ReadMainFileRequest {
  /** Set by the host: the run's app or, in a chat, the installed app that the agent named. */
  appId: string;
  relativePath: string;
}

type ReadMainFileErrorCode =
  'RATE_LIMITED' | 'NOT_FOUND' | 'NO_MAIN' | 'PATH_INVALID' | 'TOO_LARGE' | 'IO_ERROR';

interface ReadMainFileError {
  code: ReadMainFileErrorCode;
  message: string;
}

export type ReadMainFileResult =
  { ok: true; content: string; bytes: number } | { ok: false; error: ReadMainFileError };

/** Written for every call, including refused ones. */
export interface ReadMainFileAuditEntry {
  appId: string;
  relativePath: string;
  /** The file's size, 0 when the call did not get that far. */
  bytes: number;
  ok: boolean;
  errorCode?: ReadMainFileErrorCode;
  ts: string;
}

export interface ReadMainFileDeps {
  /** Must be shared between calls. */
  limiter: Pick<ReadMainFileRateLimiter, 'check'>;
  auditLog(entry: ReadMainFileAuditEntry): unknown;
  /** Undefined for a path that is invalid or leaves the copy. */
  resolveMainPath(appId: string, relativePath: string): string | undefined;
  readMeta(appId: string): Promise<{ hasMain: boolean } | undefined>;
}

/** A call's result, and the file size if it was determined. */
type Outcome = { result: ReadMainFileResult; bytes: number };

/** Never throws: errors are returned as results for the agent. */
export async function readMainFile(
  request: ReadMainFileRequest,
  deps: ReadMainFileDeps,
): Promise<ReadMainFileResult> {
  const { result, bytes } = await read(request, deps);
  const { appId, relativePath } = request;
  try {
    await deps.auditLog({
      appId,
      relativePath,
      bytes,
      ok: result.ok,
      ...(!result.ok && { errorCode: result.error.code }),
      ts: new Date().toISOString(),
    });
  } catch (error) {
    console.warn(
      `[app-branch/read-main-file] auditLog failed for ${appId} ${relativePath}: ${(error as Error).message}`,
    );
  }
  return result;
}

async function read(
  { appId, relativePath }: ReadMainFileRequest,
  { limiter, resolveMainPath, readMeta }: ReadMainFileDeps,
): Promise<Outcome> {
  if (!limiter.check(appId)) {
    return refuse('RATE_LIMITED', 'Too many readMainFile calls for this app. Wait and retry.');
  }
  const path = resolveMainPath(appId, relativePath);
  if (!path) {
    return refuse('PATH_INVALID', 'Relative path is invalid or escapes the app directory.');
  }
  if (!(await readMeta(appId))?.hasMain) {
    return refuse(
      'NO_MAIN',
      'This app has no stable version yet. The current edits have not been committed.',
    );
  }

  let bytes = 0;
  try {
    const file = await stat(path);
    if (!file.isFile()) return refuse('NOT_FOUND', 'Path does not point to a regular file.');
    bytes = file.size;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
      ? refuse('NOT_FOUND', 'File not found in the stable version.')
      : refuse('IO_ERROR', `stat failed: ${reasonOf(error)}`);
  }
  if (bytes > MAX_READ_MAIN_FILE_BYTES) {
    const cap = `exceeds the ${MAX_READ_MAIN_FILE_BYTES}-byte cap for this tool`;
    return refuse('TOO_LARGE', `File is ${bytes} bytes; ${cap}.`, bytes);
  }
  try {
    return { result: { ok: true, content: await readFile(path, 'utf8'), bytes }, bytes };
  } catch (error) {
    return refuse('IO_ERROR', `read failed: ${reasonOf(error)}`, bytes);
  }
}

function refuse(code: ReadMainFileErrorCode, message: string, bytes = 0): Outcome {
  return { result: { ok: false, error: { code, message } }, bytes };
}

function reasonOf(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException;
  return code || message || 'unknown';
}

interface RateLimiterOptions {
  maxCalls?: number;
  windowMs?: number;
}

/** A per-app sliding-window rate limiter. Excess calls are refused, not queued. */
export class ReadMainFileRateLimiter {
  private readonly maxCalls: number;
  private readonly windowMs: number;
  private readonly callsByApp = new Map<string, number[]>();

  constructor({ maxCalls = 30, windowMs = 60_000 }: RateLimiterOptions = {}) {
    this.maxCalls = maxCalls;
    this.windowMs = windowMs;
  }

  check(appId: string): boolean {
    const calls = this.recentCalls(appId);
    const isAllowed = calls.length < this.maxCalls;
    this.callsByApp.set(appId, isAllowed ? [...calls, Date.now()] : calls);
    return isAllowed;
  }

  /** `resetAt` is when the oldest call stops counting, 0 without one. */
  getRemaining(appId: string): { allowed: number; resetAt: number } {
    const calls = this.recentCalls(appId);
    return {
      allowed: Math.max(this.maxCalls - calls.length, 0),
      resetAt: calls[0] === undefined ? 0 : calls[0] + this.windowMs,
    };
  }

  private recentCalls(appId: string): number[] {
    const now = Date.now();
    // A call in the future was made before the clock was set back.
    const isRecent = (call: number) => call <= now && now - call <= this.windowMs;
    return (this.callsByApp.get(appId) ?? []).filter(isRecent);
  }
}
