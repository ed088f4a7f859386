import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonLines } from '@kivostrell/node-kit/json-lines';
import { expect, onTestFinished, test, vi } from 'vitest';
import { POP_UP_REFUSAL } from '../../contracts/review/trial-errors.ts';
import { createDraftAuthoringPlan } from '../plans/draft-plan.ts';
import { validateCapabilityPlan } from './capability-gate.ts';
import { EvidenceCapsuleStore } from './capsule-store.ts';
import { runFinalRuntimeEvidenceGate } from './final-gate.ts';
import { AuthoringSandboxObserver } from './sandbox-observer.ts';
import { collectBlockersFromTraces, sandboxTraceEntries } from './sandbox-traces.ts';
import { formatSandboxStateCapsule } from './state-capsule.ts';

function fill(files: Record<string, unknown>, root = mkdtempSync(join(tmpdir(), 'evidence-'))) {
  for (const [name, content] of Object.entries(files)) {
    replaceFileSync(
      join(root, name),
      typeof content === 'string' ? content : JSON.stringify(content),
    );
  }
  return root;
}

const trace = (category: string, status: string, detail: object) => ({
  event_type: 'sandbox_observer',
  action: 'act',
  ...{ category, status, detail },
});

test('only what an app declares in its structure satisfies its plan', () => {
  const required = { required: true };
  const capabilityPlan = {
    manifestCapabilities: ['host.network.fetch'],
    dependencies: ['ffmpeg.wasm', 'lodash', 'chart.js'],
    sharedLibs: ['d3'],
    ...{ python: required, daemon: required, hostProcess: required },
  };
  const plan = createDraftAuthoringPlan({
    ...{ runId: 'r', appId: 'a', op: 'create' as const, prompt: '' },
    plannerPayload: { steps: ['a'], capabilityPlan },
  });
  // A new plan drops this name, but a stored one may hold it.
  plan.capabilityPlan.manifestCapabilities.push('fs.appWrite');
  const declaring = fill({
    'manifest.json': '{',
    'kivo.json': {
      manifest: {
        permissions: { network: ['example.com'] },
        shared_libs: [{ name: 'd3' }, 'chart.js'],
        binaries: [{ name: 'git' }],
        process_lifecycle: { daemon: { command: 'python3.11' } },
      },
    },
    'handlers.json': { handlers: [{ outputContract: [{ type: 'fs.write' }] }] },
    'package.json': { devDependencies: { lodash: '4' } },
    'code/app.js': 'import "https://cdn.example/@ffmpeg/ffmpeg@0.12"',
  });
  const runtimeEvidence = { gates: { runtime_probe: 'passed' }, sandboxEvidence: {} };
  expect(validateCapabilityPlan({ plan, installedDir: declaring, runtimeEvidence })).toMatchObject({
    ok: true,
    checks: { length: 12 },
  });

  const mentioning = fill({
    'manifest.json': {
      description: 'fs.appWrite host.network.fetch host.process.spawn d3 python daemon',
      capabilities: ['filesystem', 7],
      binaries: [{ source: 'system' }],
    },
    'package.json': { dependencies: { 'not-lodash': '1' }, peerDependencies: { lodash: '4' } },
  });
  expect(validateCapabilityPlan({ plan, installedDir: mentioning })).toMatchObject({
    ok: false,
    blockers: { length: 12 },
  });

  const serving = fill({
    'manifest.json': {
      capabilities: ['host.process.daemon'],
      binaries: [{ name: 'node', source: 'system' }],
    },
  });
  const { checks } = validateCapabilityPlan({ plan, installedDir: serving });
  expect(checks.find(({ kind }) => kind === 'daemon')?.ok).toBe(true);
});

test.each<[string, string, object, string[]]>([
  ['runtime_visual', 'ok', { launched: true, errors: [], errorCode: null }, []],
  ['host_process', 'ok', { args: ['-loglevel', 'error'], exitCode: 0 }, []],
  ['app_fs', 'ok', { errorCode: 'NOT_FOUND', message: 'No errors.json' }, []],
  ['runtime_console', 'error', { message: POP_UP_REFUSAL }, []],
  ['runtime_console', 'error', { message: 'no', isOfMain: true }, []],
  ['unknown', 'error', {}, []],
  ['host_process', 'ok', { exitCode: 2, stderrTail: 'no' }, ['host_process.act: 2 no']],
  ['', 'ok', { notes: ['Unhandled'] }, ['sandbox.act: ok']],
  ['app_fs', 'error', { errorCode: 'DENIED', message: 'no' }, ['app_fs.act: DENIED no']],
])('a %s trace with status %s and %j gives the blockers %j', (category, status, detail, texts) => {
  const traces = sandboxTraceEntries([trace(category, status, detail)]);
  expect(collectBlockersFromTraces(traces)).toEqual(texts);
});

test('an observation shows what changed since the baseline, and which evidence is missing', async () => {
  const root = fill({ 'work/index.html': 'a', 'work/old.js': '' });
  const commands: string[] = [];
  const entries = [
    trace('host_process', 'error', { cwd: '/files', exitCode: 1, stderrTail: 'boom' }),
    { source: 'runtime-errors', message: 'x is not defined' },
  ];
  const observer = new AuthoringSandboxObserver({
    getInstalledAppReference: () => null,
    async runCliJsonCommand(args) {
      commands.push(args.join(' '));
      const output = { code: 0, stdout: '', stderr: '', summary: '', timedOut: false };
      return { ...output, ok: args.includes('all'), json: { data: { entries } } };
    },
  });
  const cwd = join(root, 'work');
  const run = { appId: 'Demo', runId: 'r', cwd, appDataRoot: join(root, 'apps') };
  observer.captureBaseline(run);
  fill({ 'work/index.html': 'abc', 'app-data/app_local_demo/files/out.txt': 'x' }, root);
  rmSync(join(cwd, 'old.js'));

  const visualEvidence = {
    blockers: ['visual-contrast: low'],
    screenshot: { skipped: true },
    writtenFiles: [{ path: 'tested.csv', size: 5, mtimeMs: 1 }],
  };
  const observation = await observer.collect({ ...run, visualEvidence, since: 'T' });
  expect(commands).toEqual([
    'logs app.local.demo --type feedback --tail 80 --since T --json',
    'logs app.local.demo --type all --tail 120 --since T --json',
  ]);
  expect(observation.runtimeErrors).toEqual([entries[1]]);
  expect(formatSandboxStateCapsule(observation).split('\n').slice(6, -1)).toEqual([
    '- file diff since run baseline: workspace=~index.html(3), -old.js; appFiles=+out.txt(1), +tested.csv(5)',
    '- host process traces: act status=error cwd=/files exit=1 stderr=boom',
    '- fs/bridge traces: none',
    '- network traces: none',
    '- runtime traces: none',
    '- visual: screenshot=yes path=- domOk=no blockers=1 visibleText=-',
    '- blockers: host_process.act: 1 boom || visual-contrast: low',
    '- evidence_missing: runtime_console_or_diagnostic_trace, host_network_trace_if_app_uses_network, feedback_logs',
  ]);
});

test('capsules fingerprint the copies, stay in their folder and never replace each other', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const root = fill({
    'apps/demo/main/index.html': 'same',
    'apps/demo/branch/index.html': 'same',
    'apps/demo/meta.json': { hasMain: true, branchBaseAt: 'base' },
    'main/secret.txt': '',
  });
  const store = new EvidenceCapsuleStore({ root, appDataRoot: join(root, 'apps') });
  const installedDir = join(root, 'apps/demo/branch');
  const write = (runId = 'r', appId = 'demo') =>
    store.writeCapsule({ runId, appId, status: 'passed', installedDir });
  mkdirSync(join(installedDir, 'empty'));
  const first = write();
  const { mainHash } = first.capsule.branchState;
  expect(first.capsule).toMatchObject({
    artifactHash: expect.stringMatching(/^[0-9a-f]{64}$/),
    manifestHash: null,
    branchState: { meta: { hasMain: true }, branchHash: mainHash, installedHash: mainHash },
  });

  renameSync(join(installedDir, 'index.html'), join(installedDir, 'page.html'));
  const second = write();
  expect(second.capsule.branchState.branchHash).not.toBe(mainHash);
  expect(JSON.parse(readFileSync(first.ref, 'utf8'))).toEqual(first.capsule);
  expect(readJsonLines(join(root, 'evidence-capsules/r/index.jsonl'))).toMatchObject([
    { file: first.ref },
    { file: second.ref },
  ]);

  fill({ 'apps/app.local.draft/main/index.html': '' }, root);
  expect(write('r', 'Draft').capsule.branchState.mainHash).not.toBeNull();

  const unsafe = write('..', '..');
  expect(unsafe.ref).toContain(join(root, 'evidence-capsules', 'no-run', 'no-run-'));
  expect(unsafe.capsule.branchState.mainHash).toBeNull();
});

test.each([
  { fixedBy: 0, missing: [], steps: '', ok: true },
  { fixedBy: 1, missing: [], steps: 'failure health_event repair', ok: true },
  {
    fixedBy: 9,
    missing: [],
    steps: 'failure health_event repair failure health_event diagnostic',
    ok: false,
    message: '应用已安装，但运行界面仍有错误证据：low contrast',
  },
  {
    fixedBy: 0,
    missing: ['feedback_logs'],
    steps: 'failure health_event diagnostic',
    ok: false,
    message: '应用已安装，但沙箱观测证据不完整：feedback_logs',
  },
])('the final gate takes the steps "$steps"', async ({ fixedBy, missing, steps, ...expected }) => {
  const taken: string[] = [];
  const result = await runFinalRuntimeEvidenceGate({
    appId: 'app',
    runId: 'run',
    locale: 'zh',
    collectVisualRuntimeEvidence: async (_reason, attempt) => ({
      blockers: attempt > fixedBy ? [] : ['low contrast'],
    }),
    // An observation repeats the visual blockers that it was given.
    collectSandboxEvidence: async (_reason, _attempt, { blockers }) => ({
      blockers,
      traces: [],
      evidenceMissing: missing,
    }),
    criticalSandboxEvidenceMissing: ({ evidenceMissing }) => evidenceMissing,
    canRepair: () => missing.length === 0,
    onRepair: async () => taken.push('repair') > 0,
    recordFailure: () => taken.push('failure'),
    uploadDiagnostic: () => taken.push('diagnostic'),
    send: (event) => taken.push(event),
  });
  expect(result).toMatchObject(expected);
  expect(taken.join(' ')).toBe(steps);
});

test('the final gate asks about each doubt once, and none of the last attempt fails the run', async () => {
  const found = [['a'], ['a', 'b'], ['b', 'c']];
  const asked: string[][] = [];
  const result = await runFinalRuntimeEvidenceGate({
    ...{ appId: 'app', runId: 'run', locale: 'en', maxAttempts: 3 },
    collectVisualRuntimeEvidence: async (_reason, attempt) => {
      const open = found[attempt - 1] ?? [];
      const doubts = open.map((id) => ({ id, text: `${id} after attempt ${attempt}` }));
      return { blockers: [], questions: { misses: [], doubts, open } };
    },
    collectSandboxEvidence: async () => null,
    criticalSandboxEvidenceMissing: () => [],
    canRepair: () => true,
    onRepair: async ({ questions }) => asked.push(questions) > 0,
  });
  expect(asked).toEqual([['a after attempt 1'], ['b after attempt 2']]);
  expect(result).toMatchObject({ ok: true, asked: expect.not.arrayContaining(['c']) });
});
