// The release gate for devices. Missing hardware skips a scenario, so a run only proves something
// with KIVOSTRELL_SMOKE_ALLOW_SKIP=0.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type Outcome, readOutcome, SKIP_STATUS } from './outcome.ts';
import { SCENARIOS, type Scenario } from './scenarios.ts';

const { env } = process;
const selected = env.KIVOSTRELL_SMOKE_ONLY
  ? env.KIVOSTRELL_SMOKE_ONLY.split(',').map(Number)
  : undefined;
const counts = { pass: 0, fail: 0, skip: 0 };

console.log(`# device smoke matrix\n# repo=${resolve(import.meta.dirname, '../..')}`);
for (const [index, scenario] of SCENARIOS.entries()) {
  const number = index + 1;
  if (selected && !selected.includes(number)) continue;
  if (env.KIVOSTRELL_SMOKE_DRYRUN === '1') {
    console.log(`DRY-RUN scenario ${number}: ${scenario.name}`);
    continue;
  }
  const result = runScenario(scenario);
  counts[result.status]++;
  console.log(JSON.stringify({ scenario: number, name: scenario.name, ...result }));
}
console.log(`# summary: pass=${counts.pass} fail=${counts.fail} skip=${counts.skip}`);
const allowsSkips = (env.KIVOSTRELL_SMOKE_ALLOW_SKIP ?? '1') === '1';
process.exitCode = counts.fail > 0 || (counts.skip > 0 && !allowsSkips) ? 1 : 0;

function runScenario({ name, preset = name, skipSuffix, check }: Scenario): {
  status: Outcome['status'];
  detail: string;
} {
  const skipVariable = `KIVOSTRELL_SMOKE_SKIP_${skipSuffix}`;
  if (env[skipVariable] === '1') return { status: 'skip', detail: `${skipVariable}=1` };
  const folder = mkdtempSync(join(tmpdir(), 'kivostrell-gate-'));
  const file = join(folder, 'outcome.json');
  const harness = [join(import.meta.dirname, 'harness.ts'), preset, file, '--timeout=30000'];
  const { status } = spawnSync(process.execPath, harness, { stdio: 'ignore' });
  const outcome = readOutcome(file);
  rmSync(folder, { recursive: true });
  if (status === SKIP_STATUS || outcome?.status === 'skip') {
    return { status: 'skip', detail: outcome?.reason ?? 'harness/preset missing' };
  }
  if (outcome?.status !== 'pass')
    return { status: 'fail', detail: outcome?.reason ?? 'no outcome' };
  const { passes, text } = check(outcome.detail ?? {});
  return { status: passes ? 'pass' : 'fail', detail: text };
}
