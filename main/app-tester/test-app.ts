// Uses every control of an app once, in a copy with the user's data: whatever breaks there is wrong in
// any app. What the app is for, its own journeys tell.
import type { WalkReport } from '../../contracts/self-test/report.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { findCodingErrors } from './coding-errors.ts';
import { findIllegibleTexts, findMissingValue, findOverflow } from './inspect-page.ts';
import { findMissingColumns } from './missing-columns.ts';
import { OwnSources } from './own-sources.ts';
import { PageHangs, TestedPage } from './tested-page.ts';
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
  const page = new TestedPage(runtime, signal);
  const walk = new Walk(page, sources);
  try {
    await page.start();
    await page.load();
    await walk.note('load the page');
    await walk.followAddress(goal);
    await walk.pressAll();
    await page.load();
    await walk.note('load the page again');
    walk.add(
      ...findMissingValue(walk.steps.at(-1)?.text ?? '', sources.pageText),
      ...(await findIllegibleTexts(page)),
      ...(await findOverflow(page)),
      ...findMissingColumns(page),
    );
  } catch (error) {
    if (!(error instanceof PageHangs)) throw error;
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
