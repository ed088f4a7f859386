// What the desktop's self-test says of working apps, and of the same apps with bugs that only show in
// use. The apps of `wishes` are the first set. `wishes/second-set` holds apps whose journeys were
// written by somebody who knew none of the bugs. `WISHES=water/clean` picks versions by a pattern.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { callBridge } from '../contracts/cli-bridge/client.ts';
import { listQuestions } from '../contracts/self-test/verdict.ts';
import { judgeSelfTest } from '../sdk-iframe/delivery/verdict.ts';
import { DebugSandboxGates } from '../sdk-iframe/self-test/debug-sandbox-gates.ts';
import { writeApp } from '../testing/app-views.ts';
import { type OpenDesktop, openDesktop, waitFor } from '../testing/desktop-driver.ts';
import type { BenchmarkResult } from './compare.ts';
import { type QuietWish, quietWishes, spoilWith } from './wishes/quiet-wishes.ts';
import { readSecondSet, type SampleApp } from './wishes/second-set.ts';
import { filesOf, wishes } from './wishes/wishes.ts';

/** On which the journeys were tried. Some of them count in weeks or months. */
const DAY = '2026-12-28';

export default async function measureQuietBugs(): Promise<BenchmarkResult> {
  const wanted = new RegExp(process.env.WISHES ?? '');
  const desktop = await openDesktop({ env: { KIVOSTRELL_PRESETS_DIR: '' } });
  const discoveryPath = join(desktop.userData, 'cli-bridge.json');
  await waitFor(desktop.program, () => existsSync(discoveryPath), 'the discovery file');
  const call: typeof callBridge = (route, options) =>
    callBridge(route, { discoveryPath, ...options });
  const details: string[] = [];
  let [right, total] = [0, 0];
  try {
    for (const [name, apps] of Object.entries({ first: listFirstSet(), second: readSecondSet() })) {
      const counts = { apps: 0, alarms: 0, bugs: 0, caught: 0 };
      for (const { key, request, files, bugs } of apps) {
        for (const [version, versionFiles] of Object.entries({ clean: files, ...bugs })) {
          if (!wanted.test(`${key}/${version}`)) continue;
          const found = await testVersion(
            desktop,
            call,
            `${key}-${version}`,
            versionFiles,
            request,
          );
          const hasFound = found.length > 0;
          if (version === 'clean') {
            counts.apps++;
            if (hasFound) counts.alarms++;
            details.push(...found.map((text) => `${key} works, but: ${text}`));
          } else {
            counts.bugs++;
            if (hasFound) counts.caught++;
            else details.push(`${key}/${version} was missed`);
          }
        }
      }
      right += counts.apps - counts.alarms + counts.caught;
      total += counts.apps + counts.bugs;
      details.push(
        `${name} set: ${counts.caught} of ${counts.bugs} bugs caught, ${counts.alarms} of ${counts.apps} working apps sent back`,
      );
    }
  } finally {
    await desktop.close();
  }
  return { ratio: right / total, goal: 1, details };
}

/** Without the lamps, which need their hub. */
const listFirstSet = (): SampleApp[] =>
  [...quietWishes, ...wishes.filter(({ key }) => key !== 'lamps')].map((wish) => {
    const files = filesOf(wish, '', '');
    const { bugs: quietBugs = {} } = wish as Partial<QuietWish>;
    const bugs = Object.entries(quietBugs).map(([key, bug]) => [key, spoilWith(bug, files)]);
    return { key: wish.key, request: wish.request, files, bugs: Object.fromEntries(bugs) };
  });

/** Everything that the app builder would tell the app's author. */
async function testVersion(
  desktop: OpenDesktop,
  call: typeof callBridge,
  name: string,
  { 'manifest.json': manifest = '{}', ...files }: SampleApp['files'],
  functionalInput: string,
): Promise<string[]> {
  // Such as the app builder gives them: other apps follow the dark theme.
  const appId = `app.local.app-${name}`;
  const journeys: object[] = JSON.parse(files['journeys.json'] ?? '[]');
  files['journeys.json'] = JSON.stringify(journeys.map((one) => ({ day: DAY, ...one })));
  writeApp(desktop, appId, files, { ...JSON.parse(manifest), id: appId });
  const appDataRoot = join(desktop.userData, 'apps');
  const cwd = join(appDataRoot, appId, 'branch');
  const request = { appId, runId: 'bench', cwd, appDataRoot, functionalInput };
  const startedAt = performance.now();
  const gates = new DebugSandboxGates({ callBridge: call, locale: 'en' });
  const evidence = await gates.collectVisualRuntimeEvidence(request);
  const verdict = judgeSelfTest(evidence, 'en');
  const found = [verdict.failure ?? [], listQuestions(verdict)].flat();
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
  console.error(`${name} (${seconds} s): ${found.join(' | ') || 'nothing found'}`);
  return found;
}
