import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  BASELINE_CAPABILITIES,
  findCliCapability,
} from '../../contracts/authoring/capabilities.ts';
import { kivoappScript } from '../../testing/kivoapp.ts';
import { KivoappAuthoringWorkflow } from './authoring-workflow.ts';
import { clearCapabilitiesCache, loadCapabilities } from './capabilities.ts';

const createFolder = () => mkdtempSync(join(tmpdir(), 'cli-workflow-'));
beforeEach(clearCapabilitiesCache);

test("the workflow's steps reach the real tool, whose events count even when it fails", async () => {
  const dir = createFolder();
  const workflow = new KivoappAuthoringWorkflow({
    kivostrellCli: kivoappScript,
    appDataRoot: dir,
    hostBinariesRoot: dir,
    discoveryPath: join(dir, 'no-desktop.json'),
  });
  const step = { appId: 'app.local.workflow', dir, runId: 'run-1' };
  expect(await workflow.prepare(step)).toMatchObject({ code: 0, lockTimedOut: false });

  const checked = await workflow.dryRun({ ...step, op: 'edit' });
  expect(checked).toMatchObject({ code: 1, stderr: expect.stringContaining('no-desktop.json') });
  const gates = workflow.replayEvents(checked).filter(({ type }) => type === 'gate');
  expect(gates.at(-1)).toMatchObject({ gate: 'runtime_probe', state: 'failed', op: 'update' });
});

test('the capabilities come from the tool, and are kept', async () => {
  const loaded = await loadCapabilities({ kivostrellCli: kivoappScript });
  expect(loaded).toMatchObject({ source: 'kivostrell-cli' });
  const agent = findCliCapability(loaded.ok ? loaded.manifest : null, 'kivostrell:coding-agent');
  expect(agent?.tools).toContain('Write');
  expect(await loadCapabilities({ env: {} })).toBe(loaded);
});

test.each([
  ['console.error("broken"); process.exit(2)', /^kivostrell capabilities exited 2: broken/],
  ['console.log("hello")', /^capabilities JSON parse failed/],
  [`console.log('{"schema_version":1}')`, /^schema_version mismatch: got '1'/],
  ['console.log("null")', /^schema_version mismatch: got 'undefined'/],
])('a tool that runs %s gives the baseline, or a failure if asked', async (script, reason) => {
  const kivostrellCli = join(createFolder(), 'tool.mjs');
  writeFileSync(kivostrellCli, script);
  expect(await loadCapabilities({ kivostrellCli })).toMatchObject({
    manifest: BASELINE_CAPABILITIES,
    fallbackReason: expect.stringMatching(reason),
  });
  clearCapabilitiesCache();
  expect(await loadCapabilities({ kivostrellCli, fallbackOnError: false })).toMatchObject({
    ok: false,
  });
});
