import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createLedger } from '../../contracts/authoring/delivery-ledger.ts';
import { authoringServerEnv } from '../../testing/authoring-server.ts';
import { KivoappAuthoringWorkflow } from '../cli-workflow/authoring-workflow.ts';
import { installWorkspace } from '../delivery/install.ts';
import type { RunReporting } from '../runs/reporting.ts';
import { readServerConfig } from '../server/config.ts';
import { createServerContext } from '../server/context.ts';
import { fingerprintAppFiles } from './authored-files.ts';
import { createHostAutoDeliverController } from './auto-deliver.ts';
import { runAutoRepairLoop } from './auto-repair.ts';
import { runHostPreflightPrepare } from './preflight.ts';

/** A run without a desktop. With `toolScript`, that script stands in for `kivoapp`. */
function openRun(toolScript?: string) {
  const env = authoringServerEnv();
  vi.stubEnv('HOME', env.HOME);
  onTestFinished(() => void vi.unstubAllEnvs());
  const config = readServerConfig(env);
  if (toolScript) {
    config.kivostrellCli = join(env.HOME, 'tool.mjs');
    writeFileSync(config.kivostrellCli, toolScript);
  }
  const ids = { appId: 'app.local.demo', runId: 'r1' };
  const dir = join(config.draftsRoot, ids.appId);
  mkdirSync(dir, { recursive: true });
  const reports: string[] = [];
  const reporting: RunReporting = {
    ...ids,
    send: (_name, data) => reports.push((data as { kind: string }).kind),
    recordFailure: ({ kind }) => reports.push(`failure ${kind}`),
    uploadDiagnostic: ({ code }) => reports.push(`diagnostic ${code}`),
  };
  const server = createServerContext(config);
  const runner = new KivoappAuthoringWorkflow(config);
  return { ...reporting, server, runner, dir, reports, ledger: createLedger(ids) };
}

test('a create of an installed app becomes an edit, whose own conflict is a failure', async () => {
  const run = openRun('console.error("E_CONFLICT", process.argv[2]); process.exit(1)');
  await expect(runHostPreflightPrepare({ ...run, existingApp: false })).rejects.toThrow(
    'E_CONFLICT edit',
  );
  expect(run.ledger.existingApp).toBe(true);
  expect(run.reports.map((kind) => kind.replace('host_preflight_prepare_', ''))).toEqual([
    'start',
    'conflict_recover',
    'start',
    'failure host_preflight_prepare',
    'failed',
  ]);
});

test('an install that the user declines is no fault of the app, which then needs no repair', async () => {
  const run = openRun(
    'console.error("Error [E_CONFLICT_USER_CANCEL]: declined access"); process.exit(1)',
  );
  writeFileSync(join(run.dir, 'manifest.json'), '{}');
  const { signal } = new AbortController();
  const { appId: installedAppId, dir: cwd } = run;
  const output = { locale: 'en' as const, say: () => {}, emit: () => {} };
  const target = { ...run, ...output, installedAppId, cwd, signal };
  expect(await installWorkspace(target)).toMatchObject({ ok: false, isAppFault: false });
});

test('a failed delivery goes back to the agent, and callers share one delivery', async () => {
  const run = openRun();
  const prepared = await runHostPreflightPrepare({
    ...run,
    existingApp: false,
    onPreparedFingerprint: () => fingerprintAppFiles(run.dir),
  });
  const pushed: string[] = [];
  const gates: string[] = [];
  const controller = createHostAutoDeliverController({
    ...run,
    maxAttempts: 1,
    getExistingApp: () => true,
    hasAuthoredEntry: () => fingerprintAppFiles(run.dir) !== prepared.preparedEntryFingerprint,
    inputStream: { push: (text) => pushed.push(text) },
    forwardEvent: ({ gate, state }) => gates.push(`${gate} ${state}`),
  });
  replaceFileSync(join(run.dir, '.uploads/notes.txt'), 'no app file');
  expect(await controller.runHostDeliver('unchanged')).toBe(false);

  replaceFileSync(join(run.dir, 'code/app.css'), 'body { color: blue }');
  const outcomes = [controller.runHostDeliver('first'), controller.runHostDeliver('joined')];
  expect(await Promise.all(outcomes)).toEqual([false, false]);
  expect(await controller.runHostDeliver('over the bound')).toBe(false);

  expect(gates).toContain('runtime_probe failed');
  expect(pushed).toEqual([expect.stringMatching(/宿主安装和自测失败.*cli-bridge\.json/s)]);
  expect(controller.getInstalledAt()).toBeUndefined();
  expect(run.reports.slice(2)).toEqual([
    'host_auto_deliver_skipped_unchanged_update',
    'host_auto_deliver_start',
    'failure host_auto_deliver',
    'host_auto_deliver_failed',
    'diagnostic host_auto_deliver_failed',
  ]);
});

const lockError = 'Error [E_LOCKED]: app demo already has a running director session';

test.each([
  ['lets a running delivery finish', '', true],
  ['ends the wait for the lock', `console.error('${lockError}'); process.exit(1)`, false],
])('an abort %s', async (_name, script, isDelivered) => {
  let isAborted = false;
  const run = { ...openRun(`${script};`), isAborted: () => isAborted };
  const controller = createHostAutoDeliverController(run);
  const outcome = controller.runHostDeliver('first');
  isAborted = true;
  expect(await outcome).toBe(isDelivered);
  expect(controller.getInstalledAt() !== undefined).toBe(isDelivered);
  expect(run.reports.includes('director_lock_wait')).toBe(!isDelivered);
});

test.each([
  { name: 'a repair that works', fixedBy: 1, maxAttempts: 4, attempts: 1, breaks: false },
  { name: 'the bound', fixedBy: 9, maxAttempts: 2, attempts: 2, breaks: false },
  { name: 'an unchanged failure', fixedBy: 9, maxAttempts: 4, attempts: 2, breaks: true },
])('the repair loop ends with $name', async ({ fixedBy, maxAttempts, attempts, breaks }) => {
  const run = openRun();
  let gates = ['validate'];
  const prompts: string[] = [];
  const result = await runAutoRepairLoop({
    ...run,
    maxAttempts,
    installedAppReference: null,
    existingApp: false,
    hasMissingGates: () => gates.length > 0,
    getMissingGates: () => gates,
    isAborted: () => false,
    getFailureKind: () => 'repair-validate',
    getFailureFingerprint: () => 'same',
    collectRuntimeDebugEvidence: async () => null,
    collectSandboxEvidence: async (label) => label,
    formatSandboxStateCapsule: String,
    createRepairPrompt: (input) => `${input.missingGates} ${input.sandboxStateCapsule}`,
    runSdkPrompt: async (prompt, label) => prompts.push(`${label}: ${prompt}`),
    async afterRepairAttempt({ attempt }) {
      if (attempt === fixedBy) gates = [];
    },
  });
  expect(result).toMatchObject({ attempts, remainingGates: gates });
  expect(prompts.at(-1)).toBe(`repair-${attempts}: validate auto_repair_${attempts}`);
  expect(run.reports.includes('diagnostic auto_repair_circuit_break')).toBe(breaks);
});
