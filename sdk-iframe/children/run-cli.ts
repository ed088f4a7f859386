// Runs `kivoapp` against the desktop that this server belongs to.
import { setTimeout as sleep } from 'node:timers/promises';
import { reportsDirectorLock } from '../../contracts/authoring/commands.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import type { ServerConfig } from '../server/config.ts';
import {
  type CommandOptions,
  type CommandResult,
  commandOutputText,
  runCommandCollect,
} from './run-command.ts';

export type CliHost = Pick<
  ServerConfig,
  'kivostrellCli' | 'appDataRoot' | 'discoveryPath' | 'hostBinariesRoot'
>;

export interface LockRetryOptions extends CommandOptions {
  /** How long to wait for the lock in all. */
  lockWaitMs?: number | undefined;
  /** Asked before each try. Unlike `signal`, it lets a running command finish. */
  shouldAbort?: (() => boolean) | undefined;
  onLockWait?(wait: { attempt: number; elapsedMs: number; waitMs: number; error: string }): void;
}

export interface LockRetryResult extends CommandResult {
  lockAttempts: number;
  lockWaitMs: number;
  lockTimedOut: boolean;
}

const DIRECTOR_LOCK_WAIT_INITIAL_MS = 1000;
const DIRECTOR_LOCK_WAIT_BACKOFF_MAX_MS = 10_000;
const DIRECTOR_LOCK_WAIT_TIMEOUT_MS = 90_000;

/** The host's values come last, so that no caller can point the tool at another desktop. */
function buildCliRuntimeEnv(host: CliHost, extra?: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return {
    ...process.env,
    // The server's staging root is not the one that this variable means to other programs.
    KIVOSTRELL_STAGING_ROOT: undefined,
    ...extra,
    KIVOSTRELL_NODE: process.execPath,
    KIVOSTRELL_CLI: host.kivostrellCli,
    KIVOSTRELL_APP_DATA_ROOT: host.appDataRoot,
    KIVOSTRELL_DISCOVERY_PATH: host.discoveryPath,
    KIVOSTRELL_HOST_BINARIES_ROOT: host.hostBinariesRoot,
  };
}

/** Repeats the command while another run holds the app's director lock. Never rejects. */
export async function runCliWithLockRetry(
  host: CliHost,
  args: readonly string[],
  options: LockRetryOptions = {},
): Promise<LockRetryResult> {
  const { lockWaitMs: limitMs = DIRECTOR_LOCK_WAIT_TIMEOUT_MS, signal } = options;
  const env = buildCliRuntimeEnv(host, options.env);
  const startedAt = Date.now();
  let nextWaitMs = DIRECTOR_LOCK_WAIT_INITIAL_MS;
  for (let waits = 0; ; waits++) {
    const result: CommandResult = options.shouldAbort?.()
      ? { code: 130, stdout: '', stderr: 'aborted while waiting for director lock', aborted: true }
      : await runCommandCollect(process.execPath, [host.kivostrellCli, ...args], {
          ...options,
          env,
        });
    const elapsedMs = Date.now() - startedAt;
    const output = commandOutputText(result);
    const isLocked = result.code !== 0 && !result.aborted && reportsDirectorLock(output);
    if (!isLocked || elapsedMs >= limitMs) {
      return { ...result, lockAttempts: waits, lockWaitMs: elapsedMs, lockTimedOut: isLocked };
    }
    const waitMs = Math.min(nextWaitMs, limitMs - elapsedMs);
    try {
      options.onLockWait?.({ attempt: waits + 1, elapsedMs, waitMs, error: output.slice(0, 1200) });
    } catch (error) {
      console.warn(`[chat] director lock wait callback failed: ${messageOf(error)}`);
    }
    // After an abort the next attempt returns at once.
    await sleep(waitMs, undefined, { signal }).catch(() => {});
    nextWaitMs = Math.min(Math.ceil(nextWaitMs * 1.7), DIRECTOR_LOCK_WAIT_BACKOFF_MAX_MS);
  }
}

/** The user may read it. The code in front is what the chat page recognizes. */
export function describeLockTimeout({ lockWaitMs }: LockRetryResult, locale: Locale = 'zh') {
  const seconds = Math.ceil(lockWaitMs / 1000);
  return locale === 'zh'
    ? `E_LOCKED: 上一条创建仍在收尾，等待 ${seconds} 秒后仍未释放。`
    : `E_LOCKED: An earlier run of this app was still finishing after ${seconds} seconds.`;
}

export interface CliJsonResult {
  ok: boolean;
  code: number;
  json: unknown;
  /** These three hold only the end of the output. */
  stdout: string;
  stderr: string;
  summary: string;
  timedOut: boolean;
}

export async function runCliJsonCommand(
  host: CliHost,
  args: readonly string[],
  options: CommandOptions = {},
): Promise<CliJsonResult> {
  const { code, stdout, stderr, timedOut } = await runCommandCollect(
    process.execPath,
    [host.kivostrellCli, ...args],
    { timeoutMs: 20_000, ...options, env: buildCliRuntimeEnv(host, options.env) },
  );
  return {
    ok: code === 0,
    code,
    json: findJson(stdout),
    stdout: stdout.slice(-6000),
    stderr: stderr.slice(-6000),
    summary: [stdout, stderr].filter(Boolean).join('\n').slice(-6000),
    timedOut: timedOut ?? false,
  };
}

/** The whole output if it is JSON, else its last line that is. */
function findJson(output: string): unknown {
  for (const text of [output, ...output.split('\n').reverse()]) {
    try {
      if (/^\s*[{[]/.test(text)) return JSON.parse(text);
    } catch {
      // Try the next candidate.
    }
  }
  return null;
}
