// Tests an app that the agent has announced, on copies, and words what the agent has to repair or decide.
import type { DeliveryCheck } from '../../contracts/ipc/app-delivery.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { buildRuntimeValidationFeedback } from '../../contracts/review/runtime-feedback.ts';
import {
  acceptFindings,
  readAcceptedFindings,
} from '../../contracts/self-test/accepted-findings.ts';
import type {
  PlayedJourneys,
  SelfTestReport,
  WalkReport,
} from '../../contracts/self-test/report.ts';
import { buildQuestion } from '../../contracts/self-test/texts.ts';
import { judgeReport } from '../../contracts/self-test/verdict.ts';
import { hashAuthoredFiles } from '../app-branch/hash.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { testApp } from '../app-tester/test-app.ts';
import { openRuntimePage } from '../app-views/runtime-page.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { readJourneys, tryJourneys } from '../journeys/try-journeys.ts';
import { openTrialCopy } from '../trial-copy/trial-copy.ts';

const TEST_TIMEOUT_MS = 120_000;

interface LastTest {
  filesHash: string | undefined;
  tested: string[];
  /** The ids of what the author has been asked about. */
  open: string[];
  hasFailed: boolean;
}

const lastTests = new Map<string, LastTest>();

/** `tested` is undefined if the test could not run, which says nothing about the app. */
export async function testDelivery(
  appId: string,
  round: number,
): Promise<Pick<DeliveryCheck, 'defects' | 'question' | 'tested'>> {
  const filesHash = await hashAuthoredFiles(resolveAppDir(appId));
  const last = lastTests.get(appId);
  // The agent has left everything as it is: it is meant like this.
  if (round > 1 && last && !last.hasFailed && last.filesHash === filesHash)
    return { tested: last.tested };

  lastTests.delete(appId);
  const report = await tryApp(appId);
  if (!report) return {};
  const accepted = readAcceptedFindings(getAppContainerDir(appId));
  const verdict = judgeReport(report, 'en', accepted);
  const { failures, misses, doubts, passed: tested, open } = verdict;
  lastTests.set(appId, { filesHash, tested, open, hasFailed: failures.length > 0 });
  // What may be meant like this is asked only once.
  const openDoubts = round === 1 ? doubts : [];
  if (failures.length + misses.length === 0) {
    return { tested, question: askAuthor(appId, openDoubts) || undefined };
  }

  const shown = judgeReport(report, await readMainWindowLocale(), accepted);
  const problems = [...shown.failures, ...shown.misses];
  const question = askAuthor(appId, [...misses, ...openDoubts]);
  const feedback = [describeFailures(appId, failures, round), question];
  return {
    defects: { isBroken: false, problems, feedback: feedback.filter(Boolean).join('\n\n') },
    tested,
  };
}

/** The app is delivered, and its author has been asked about all that the last test has found. */
export async function settleFindings(appId: string): Promise<void> {
  await acceptFindings(getAppContainerDir(appId), lastTests.get(appId)?.open);
  lastTests.delete(appId);
}

/** Tries again after a timeout or a hanging page, which a busy computer can cause as well. */
async function tryApp(appId: string): Promise<SelfTestReport | undefined> {
  const report = await tryOnce(appId);
  const isProof = report && !report.findings.some(({ kind }) => kind === 'hung');
  return isProof ? report : tryOnce(appId);
}

async function tryOnce(appId: string): Promise<SelfTestReport | undefined> {
  const signal = AbortSignal.timeout(TEST_TIMEOUT_MS);
  const [walk, played] = await Promise.all([
    walkThrough(appId, signal),
    playJourneys(appId, signal),
  ]);
  return walk && { ...walk, ...played };
}

async function playJourneys(appId: string, signal: AbortSignal): Promise<PlayedJourneys> {
  try {
    const journeys = await readJourneys(appId);
    if (!journeys) return { journeys: [], journeysError: '' };
    const play = () => tryJourneys(appId, journeys, { signal });
    // A page that took too long proves nothing yet.
    return { journeys: await play().catch(play) };
  } catch (error) {
    return { journeys: [], journeysError: messageOf(error) };
  }
}

async function walkThrough(appId: string, signal: AbortSignal): Promise<WalkReport | undefined> {
  try {
    const copy = await openTrialCopy(appId, { isOfBranch: true, signal });
    try {
      const runtime = await openRuntimePage(copy.id);
      return runtime && (await testApp(runtime, { signal }).finally(runtime.release));
    } finally {
      copy.close();
    }
  } catch (error) {
    console.warn(`[app-delivery] ${appId} could not be tested:`, messageOf(error));
    return undefined;
  }
}

function describeFailures(appId: string, failures: string[], round: number): string | undefined {
  const blockers = failures.map((message) => ({
    category: 'runtime_error',
    impact: 'blocker' as const,
    phase: 'interaction',
    message,
    suggestedFix: 'Make this work as a user would expect it, and change nothing else.',
    patchScope: 'script:general',
  }));
  return buildRuntimeValidationFeedback(appId, blockers, round);
}

function askAuthor(appId: string, points: string[]): string {
  const question = buildQuestion(points, 'en');
  const announce = `After a change, announce the app again (KIVO_APP_READY for ${appId}).`;
  return question && `<!--KIVOSTRELL_CONTEXT:{"appId":"${appId}"}-->\n\n${question} ${announce}`;
}
