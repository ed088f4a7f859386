// Uses an app that the agent has announced, on a copy, and words what fails as a repair request.
import type { DeliveryCheck } from '../../contracts/ipc/app-delivery.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { buildRuntimeValidationFeedback } from '../../contracts/review/runtime-feedback.ts';
import type { SelfTestReport } from '../../contracts/self-test/report.ts';
import { describeFinding } from '../../contracts/self-test/texts.ts';
import { testApp } from '../app-tester/test-app.ts';
import { openRuntimePage } from '../app-views/runtime-page.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { openTrialCopy } from '../trial-copy/trial-copy.ts';

type Defects = NonNullable<DeliveryCheck['defects']>;

const TEST_TIMEOUT_MS = 120_000;

/** Undefined when the test could not run, which says nothing about the app. */
export async function testDelivery(appId: string): Promise<SelfTestReport | undefined> {
  const signal = AbortSignal.timeout(TEST_TIMEOUT_MS);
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

export async function describeFailures(
  appId: string,
  { findings }: SelfTestReport,
  round: number,
): Promise<Defects | undefined> {
  const sure = findings.filter(({ isDoubtful }) => !isDoubtful);
  const blockers = sure.map((finding) => ({
    category: 'runtime_error',
    impact: 'blocker' as const,
    phase: 'interaction',
    message: describeFinding(finding, 'en'),
    ...(finding.action && { trigger: finding.action }),
    suggestedFix: 'Make this work as a user would expect it, and change nothing else.',
    patchScope: 'script:general',
  }));
  const feedback = buildRuntimeValidationFeedback(appId, blockers, round);
  if (!feedback) return undefined;
  const locale = await readMainWindowLocale();
  const problems = sure.map((finding) => describeFinding(finding, locale));
  return { isBroken: false, problems, feedback };
}
