// The tools that look at the run's app and operate it.
import type { McpServer } from '@modelcontextprotocol/server';
import { z } from 'zod';
import { estimateSandboxInteractTimeoutMs } from '../../../../contracts/cli-bridge/interaction-budget.ts';
import type { InteractRequest } from '../../../../contracts/cli-bridge/runtime.ts';
import { packAppDir } from '../../../../contracts/package/zip/pack.ts';
import type { CliError } from '../cli-error.ts';
import { callDesktop } from '../desktop.ts';
import { withPackageFile, withSandbox } from '../workflow/package-file.ts';
import { recordResult } from './results.ts';

const INTERACT_GRACE_MS = 45_000;
const text = z.string().optional();
const number = z.number().optional();
const flag = z.boolean().optional();

const snapshotInput = z.object({
  includeScreenshot: z.boolean().default(false),
  tail: z.int().min(1).max(500).default(30).describe('How many timeline entries.'),
  since: text.describe('Only timeline entries from this ISO time on.'),
  hitTestSelector: text.describe('Reports which element is on top at this one.'),
});

const step = z.looseObject({
  type: z.enum([
    'click',
    'clickText',
    'input',
    'key',
    'scroll',
    'wait',
    'waitFor',
    'readText',
    'readValue',
    'screenshot',
    'snapshot',
  ]),
  selector: text,
  x: number,
  y: number,
  text: text.describe('input: what to type.'),
  key: text.describe('key: for example "Enter".'),
  deltaY: number.describe('scroll: pixels, positive is down.'),
  ms: number.describe('wait: how long.'),
  maxMs: number.describe('waitFor: the time limit.'),
  textIncludes: text.describe('clickText and waitFor: the text to look for.'),
  valueIncludes: text.describe("waitFor: part of a field's value."),
  optional: flag.describe('click and clickText: a missing target is no failure.'),
});

export function registerAppTools(
  server: McpServer,
  { appId, dir }: { appId: string; dir: string },
) {
  server.registerTool(
    'sandbox_snapshot',
    {
      description:
        'Loads the workspace files as they are now in a hidden page, without installing them, and reports errors, console, visible text and controls.',
      inputSchema: snapshotInput,
      annotations: { readOnlyHint: true },
    },
    async (input) =>
      withPackageFile(await packAppDir(dir), (file) =>
        withSandbox(file, async (render, probeAppId) => {
          const snapshot = await callDesktop('runtimeSnapshot', { appId: probeAppId, input });
          return recordResult({ render, snapshot });
        }),
      ),
  );
  server.registerTool(
    'runtime_snapshot',
    {
      description:
        "Reports the installed app's live page: visible text, controls, timeline and health. It only reads, unless realInputProbe is set.",
      inputSchema: snapshotInput.extend({
        realInputProbe: flag.describe('Types into a field, and restores it afterwards.'),
        inputTestSelector: text,
        inputTestText: text,
      }),
    },
    async (input) => recordResult(await callDesktop('runtimeSnapshot', { appId, input })),
  );
  server.registerTool(
    'sandbox_interact',
    {
      description:
        'Operates the installed app with real input, step by step. This changes its data.',
      inputSchema: z.object({
        steps: z.array(step).min(1).max(30),
        restoreValue: flag.describe('Gives typed-in fields their old values back at the end.'),
        includeSnapshot: flag,
        includeScreenshot: z.boolean().default(false),
      }),
    },
    (input, { mcpReq }) => {
      const timeout = AbortSignal.timeout(
        estimateSandboxInteractTimeoutMs(input, INTERACT_GRACE_MS),
      );
      const signal = AbortSignal.any([timeout, mcpReq.signal]);
      return callDesktop('interact', { appId, input: input as InteractRequest, signal }).then(
        recordResult,
        // When a step fails, the results of the others still tell the agent what happened.
        ({ data, message }: CliError) => ({
          ...recordResult(data ?? { error: message }),
          isError: true,
        }),
      );
    },
  );
}
