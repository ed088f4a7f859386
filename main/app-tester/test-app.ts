// Tests an app in two copies at once. In an empty one it has to follow its own journeys. In one with
// the user's data, every control is used once: whatever breaks there is wrong in any app.
import { messageOf } from '../../contracts/message-of.ts';
import type { SelfTestReport } from '../../contracts/self-test/report.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { readJourneys, tryJourneys } from '../journeys/try-journeys.ts';
import { findCodingErrors } from './coding-errors.ts';
import { findIllegibleTexts, findMissingValue, findOverflow } from './inspect-page.ts';
import { findMissingColumns } from './missing-columns.ts';
import { OwnSources } from './own-sources.ts';
import { PageHangs, TestedPage } from './tested-page.ts';
import { findUnsetMembers } from './unset-members.ts';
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
): Promise<SelfTestReport> {
  const startedAt = performance.now();
  const [played, walk] = await Promise.all([
    playJourneys(runtime, signal),
    walkThrough(runtime, goal, signal),
  ]);
  const { steps, findings, hasTypedAddress } = walk;
  const durationMs = Math.round(performance.now() - startedAt);
  return { ...played, steps, findings, hasTypedAddress, durationMs };
}

type Played = Pick<SelfTestReport, 'journeys' | 'journeysError'>;

async function playJourneys({ dataId }: RuntimePage, signal?: AbortSignal): Promise<Played> {
  const { appId = dataId, newAppRequest } = findTrialCopy(dataId) ?? {};
  try {
    const journeys = await readJourneys(appId);
    if (!journeys) return { journeys: [], journeysError: '' };
    const play = () => tryJourneys(appId, journeys, { newAppRequest, signal });
    // A page that took too long proves nothing yet.
    return { journeys: await play().catch(play) };
  } catch (error) {
    signal?.throwIfAborted();
    return { journeys: [], journeysError: messageOf(error) };
  }
}

async function walkThrough(
  runtime: RuntimePage,
  goal: string,
  signal?: AbortSignal,
): Promise<Walk> {
  const sources = new OwnSources(resolveServedFolder(runtime.appId));
  const page = new TestedPage(runtime, signal);
  const walk = new Walk(page, sources);
  try {
    await page.start();
    await page.load();
    await walk.note('load the page');
    walk.add(...(await findUnsetMembers(page)));
    await walk.followAddress(goal);
    await walk.pressAll();
    await page.load();
    await walk.note('load the page again');
    const missing = findMissingValue(walk.steps.at(-1)?.text ?? '', sources.pageText);
    walk.add(
      ...missing,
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
  walk.findings.unshift(...findCodingErrors(page, sources, walk.steps));
  // It may have failed for the want of its data.
  if (page.lacksData) for (const finding of walk.findings) finding.isDoubtful = true;
  return walk;
}
