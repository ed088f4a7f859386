// Uses every control of an app once, in a copy with the user's data: whatever breaks there is wrong in
// any app. What the app is for, its own journeys tell.
import type { WalkReport } from '../../contracts/self-test/report.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { findCodingErrors } from './coding-errors.ts';
import { findMissingValue, findOverflow } from './inspect-page.ts';
import { findMissingColumns } from './missing-columns.ts';
import { findNewControls } from './new-controls.ts';
import { OwnSources } from './own-sources.ts';
import { TestedPage } from './tested-page.ts';
import { Walk } from './walk.ts';

export interface TestOptions {
  /** What the user asked for; may hold an address to try. */
  goal?: string | undefined;
  signal?: AbortSignal | undefined;
}

/** `runtime` is the page of a trial copy, because nothing is spared. */
export async function testApp(
  runtime: RuntimePage,
  { goal = '', signal }: TestOptions = {},
): Promise<WalkReport> {
  const startedAt = performance.now();
  const sources = new OwnSources(resolveServedFolder(runtime.appId));
  const copy = findTrialCopy(runtime.dataId);
  if (!copy) throw new Error('NO_COPY: the test would change the data of the user');
  const page = new TestedPage(runtime, copy, signal);
  const walk = new Walk(page, sources, goal);
  try {
    await page.start(Date.now());
    await page.load();
    await walk.note('load the page');
    await walk.pressAll();
    await page.load();
    await walk.note('load the page again');
    walk.add(
      ...findMissingValue(walk.steps.at(-1)?.text ?? '', sources.pageText),
      ...(await findOverflow(page)),
      ...findMissingColumns(page),
      ...findNewControls(walk.labels, sources, copy.appId),
    );
  } catch (error) {
    // One that has crashed, or did not respond for long, no longer answers.
    const isThere = () =>
      runtime.page.run('').then(
        () => true,
        () => false,
      );
    if (!page.hasHung && (await isThere())) throw error;
    walk.add({ kind: 'hung', subject: '' });
  } finally {
    await page.stop();
  }
  const { steps, hasTypedAddress } = walk;
  const findings = [...findCodingErrors(page, sources, steps), ...walk.findings];
  // It may have failed for the want of its data.
  if (page.lacksData) for (const finding of findings) finding.isDoubtful = true;
  const durationMs = Math.round(performance.now() - startedAt);
  return { findings, steps, hasTypedAddress, durationMs };
}
