// Tests an app that the agent has announced, on copies, and words what the agent has to repair or decide.
import { loadAwareSignal } from '@kivostrell/node-kit/load-aware-timeout';
import type { DeliveryCheck } from '../../contracts/ipc/app-delivery.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { buildRuntimeValidationFeedback } from '../../contracts/review/runtime-feedback.ts';
import {
  acceptFindings,
  readAcceptedFindings,
} from '../../contracts/self-test/accepted-findings.ts';
import {
  type PlayedJourneys,
  type SelfTestReport,
  TEST_TIMEOUT_MS,
  type WalkReport,
} from '../../contracts/self-test/report.ts';
import { buildQuestion } from '../../contracts/self-test/texts.ts';
import { judgeReport, listQuestions } from '../../contracts/self-test/verdict.ts';
import { hashAuthoredFiles } from '../app-branch/hash.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { testApp } from '../app-tester/test-app.ts';
import { openRuntimePage } from '../app-views/runtime-page.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { readJourneys, tryJourneys } from '../journeys/try-journeys.ts';
import { openTrialCopy } from '../trial-copy/trial-copy.ts';

interface LastTest {
  filesHash: string | undefined;
  tested: string[];
  /** The ids of what the author has to decide, and of what they were asked before. */
  open: string[];
  asked: string[];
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
  const { failures, misses, passed: tested, open } = verdict;
  // Without its questions there would be no other round.
  const asked = round > 1 ? (last?.open ?? []) : [];
  lastTests.set(appId, { filesHash, tested, open, asked, hasFailed: failures.length > 0 });
  const question = askAuthor(appId, listQuestions(verdict, asked));
  if (failures.length + misses.length === 0) return { tested, question: question || undefined };

  const shown = judgeReport(report, await readMainWindowLocale(), accepted);
  const problems = [...shown.failures, ...shown.misses];
  const feedback = [describeFailures(appId, failures, round), question];
  return {
    defects: { isBroken: false, problems, feedback: feedback.filter(Boolean).join('\n\n') },
    tested,
  };
}

/** The app is delivered. `isAsked`: its author gets the questions of the last test. */
export async function settleFindings(appId: string, isAsked: boolean): Promise<void> {
  const { open, asked = [] } = lastTests.get(appId) ?? {};
  await acceptFindings(getAppContainerDir(appId), open, (isAsked && open) || asked);
  lastTests.delete(appId);
}

/** Tries again after a timeout or a hanging page, which a busy computer can cause as well. */
async function tryApp(appId: string): Promise<SelfTestReport | undefined> {
  const report = await tryOnce(appId);
  const isProof = report && !report.findings.some(({ kind }) => kind === 'hung');
  return isProof ? report : tryOnce(appId);
}

async function tryOnce(appId: string): Promise<SelfTestReport | undefined> {
  const signal = loadAwareSignal(TEST_TIMEOUT_MS);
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
