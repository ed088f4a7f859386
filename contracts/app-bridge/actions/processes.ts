// Programs on the user's computer, named as in the manifest's `binaries`.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const command = z.string().min(1);
const threadId = z.string();
const daemonId = z.string();
/** Longer delays overflow a timer. */
const milliseconds = z
  .number()
  .min(0)
  .max(2 ** 31 - 1);
const launch = z.object({
  command,
  args: z.array(z.string()).optional(),
  cwd: z.string().optional(),
  env: z.record(z.string(), z.string()).optional(),
  envProfile: z.enum(['cli-default', 'minimal'], "must be 'cli-default' or 'minimal'").optional(),
});
const input = { data: z.string(), closeAfterWrite: z.boolean().optional() };

const outcome = z.object({
  ok: z.boolean(),
  exitCode: z.number(),
  stdout: z.string(),
  stderr: z.string(),
  timedOut: z.boolean(),
  truncated: z.boolean(),
});

export type LaunchRequest = z.output<typeof launch>;

export const processActions = {
  'host.process.spawn': {
    description: 'Runs a declared program to its end. `ok` is true for exit code 0.',
    payload: launch.extend({ timeout: milliseconds.optional() }),
    reply: outcome,
  },
  'shell.exec': {
    description: "For legacy apps: runs a command line in the system's shell, if the user agrees.",
    payload: launch.omit({ args: true }).extend({ timeout: milliseconds.optional() }),
    reply: outcome,
  },
  'host.process.runtime.ensure': {
    description: 'Downloads and verifies a declared program, unless it is there already.',
    payload: z.object({ command, timeoutMs: milliseconds.optional() }),
    reply: z.object({ ok: z.literal(true), source: z.string() }),
  },
  'host.process.stream.spawn': {
    description:
      'Starts a declared program. Follow its output with `processStream.onEvent(threadId, listener)`.',
    payload: launch.extend({ ttlMs: milliseconds.optional(), stdin: z.object(input).optional() }),
    reply: z.object({ ok: z.literal(true), threadId }),
  },
  'host.process.stream.send': {
    description: "Writes text to a running program's standard input.",
    payload: z.object({ threadId, ...input }),
    reply: z.object({ ok: z.boolean() }),
    needsNoAnswer: true,
  },
  'host.process.stream.abort': {
    description: 'Stops a running program together with its descendants.',
    payload: z.object({
      threadId,
      signal: z.enum(['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGKILL']).optional(),
      graceMs: milliseconds.max(60_000).optional(),
    }),
    reply: z.object({
      ok: z.boolean(),
      rootExited: z.boolean(),
      remainingPids: z.array(z.number()),
    }),
    needsNoAnswer: true,
  },
  'host.process.stream.replay': {
    description: 'The events of a thread so far. They are kept for 30 s after its end.',
    payload: z.object({ threadId }),
    reply: z.object({ ok: z.literal(true), events: z.array(z.unknown()) }),
    needsNoAnswer: true,
  },
  'host.process.daemon.spawn': {
    description: 'Starts a declared program that runs until it is killed or the app is closed.',
    payload: launch,
    reply: z.object({ ok: z.literal(true), daemonId, pid: z.number() }),
  },
  'host.process.daemon.kill': {
    description: 'Stops a daemon. `killed` is false if it was not running.',
    payload: z.object({ daemonId }),
    reply: z.object({ ok: z.literal(true), killed: z.boolean() }),
    needsNoAnswer: true,
  },
} satisfies ActionDefinitions;
