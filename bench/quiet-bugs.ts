// What the desktop's self-test says of working apps, and of the same apps with bugs that only show in
// use. The apps of `wishes` are the first set. `wishes/second-set` holds apps whose journeys were
// written by somebody who knew none of the bugs. `WISHES=water` picks apps by a pattern.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { callBridge } from '../contracts/cli-bridge/client.ts';
import { judgeReport } from '../contracts/self-test/verdict.ts';
import { writeApp } from '../testing/app-views.ts';
import { type OpenDesktop, openDesktop, waitFor } from '../testing/desktop-driver.ts';
import type { BenchmarkResult } from './compare.ts';
import { type QuietWish, quietWishes, spoilWith } from './wishes/quiet-wishes.ts';
import { readSecondSet, type SampleApp } from './wishes/second-set.ts';
import { filesOf, wishes } from './wishes/wishes.ts';

const TEST_TIMEOUT_MS = 120_000;

export default async function measureQuietBugs(): Promise<BenchmarkResult> {
  const wanted = new RegExp(process.env.WISHES ?? '');
  const desktop = await openDesktop({ env: { KIVOSTRELL_PRESETS_DIR: '' } });
  const discoveryPath = join(desktop.userData, 'cli-bridge.json');
  await waitFor(desktop.program, () => existsSync(discoveryPath), 'the discovery file');
  const details: string[] = [];
  let [right, total] = [0, 0];
  try {
    for (const [name, apps] of Object.entries({ first: listFirstSet(), second: readSecondSet() })) {
      const counts = { apps: 0, alarms: 0, bugs: 0, caught: 0 };
      for (const { key, request, files, bugs } of apps.filter((app) => wanted.test(app.key))) {
        const test = (version: SampleApp['files'], suffix: string) =>
          testVersion(desktop, discoveryPath, `app.local.${key}-${suffix}`, version, request);
        const alarms = await test(files, 'clean');
        counts.apps++;
        if (alarms.length > 0) counts.alarms++;
        details.push(...alarms.map((text) => `${key} works, but: ${text}`));
        for (const [bug, spoiled] of Object.entries(bugs)) {
          const found = await test(spoiled, bug);
          counts.bugs++;
          if (found.length > 0) counts.caught++;
          else details.push(`${key}/${bug} was missed`);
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

/** Everything that the app's author would be told. */
async function testVersion(
  desktop: OpenDesktop,
  discoveryPath: string,
  appId: string,
  { 'manifest.json': manifest = '{}', ...files }: SampleApp['files'],
  goal: string,
): Promise<string[]> {
  writeApp(desktop, appId, files, { ...JSON.parse(manifest), id: appId });
  const signal = AbortSignal.timeout(TEST_TIMEOUT_MS);
  const shared = { discoveryPath, signal };
  const input = { newAppRequest: goal };
  const playing = callBridge('journeys', { ...shared, appId, input });
  const trial = await callBridge('openTrial', { ...shared, appId, input });
  if (!trial.ok) return [trial.error];
  const copy = { ...shared, appId: trial.json.trialId };
  const result = await callBridge('selfTest', { ...copy, input: { goal } });
  await callBridge('closeTrial', { ...copy, input: undefined });
  const played = await playing;
  if (!result.ok) return [result.error];
  if (!played.ok) return [played.error];
  const report = { ...result.json.report, journeys: played.json.results };
  const { failures, misses, doubts } = judgeReport(report, 'en');
  const seconds = (result.json.report.durationMs / 1000).toFixed(1);
  console.error(
    `${appId} (${seconds} s): ${[...failures, ...misses, ...doubts].join(' | ') || 'nothing found'}`,
  );
  return [...failures, ...misses, ...doubts];
}
