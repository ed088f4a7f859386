// Has the desktop use the app for real, and judges it by what that finds, by the page's words and by
// the files it wrote.
import type { CliBridgeResult } from '../../contracts/cli-bridge/client.ts';
import type { BridgeCalls } from '../../contracts/cli-bridge/routes.ts';
import type { PlayedJourneys } from '../../contracts/self-test/report.ts';
import { addDoubts, judgeReport, type SelfTestVerdict } from '../../contracts/self-test/verdict.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import {
  type ArtifactPolicy,
  appExpectsFileOutput,
  appWorksOnUserFiles,
  inferArtifactPolicy,
  newArtifactInfo,
  snapshotArtifacts,
} from './artifacts.ts';
import { findFailureMarker } from './failure-markers.ts';
import type { SelfTestTranslator } from './texts.ts';

/** What was done to the page, for the gates that ask whether it was used at all. */
export interface SandboxInteractionSummary {
  ok: boolean;
  status: number;
  error: string | null;
  steps: { ok: boolean; type: string }[];
  visibleText: string;
}

export interface FunctionalEvidence {
  /** Null when nothing was clicked or typed. */
  interaction: SandboxInteractionSummary | null;
  functionalRan?: boolean;
  functionalSucceeded?: boolean;
  functionalFailure?: string;
  /** What the app's author has to decide, and the journeys that the app has followed. */
  verdict?: Omit<SelfTestVerdict, 'failures'>;
  /** The page or the test took too long, which proves nothing on a busy computer. */
  hasTimedOut?: boolean;
  /** The app can't obtain an outside resource the way it tries to, or the test could not run. */
  functionalFailureCategory?: 'external_resource_method_failure' | 'desktop_unavailable';
  functionalArtifactPolicy?: ArtifactPolicy;
  functionalProducedBytes?: number;
  functionalArtifactPath?: string;
}

export interface FunctionalTest {
  goal: string;
  workspace: string;
  artifactDir: string;
  locale: Locale;
  t: SelfTestTranslator;
  /** The ids of what the app's author has left as it is before. */
  accepted: readonly string[];
  use(): Promise<CliBridgeResult<BridgeCalls['selfTest']['output']>>;
  /** Under way meanwhile, in another copy. */
  journeys: Promise<CliBridgeResult<BridgeCalls['journeys']['output']>>;
}

const TIMED_OUT = 408;
const INVALID = 400;
const MAX_TEXT = 6_000;
const MAX_SHOWN_TEXT = 1_200;
const resource = '(?:视频|媒体|资源|链接|URL|download|extract|fetch|media|video|resource)';
const refusal = '不支持|unsupported|not supported|失败|出错|未能|无法|找不到';
const absence = 'no .*(?:url|link|artifact|file)|could not find';
const externalResourceFailure = new RegExp(
  `${resource}.{0,80}(?:${refusal}|${absence})|(?:${refusal}).{0,80}${resource}`,
  'i',
);

export async function runFunctionalTest(test: FunctionalTest): Promise<FunctionalEvidence> {
  const { goal, workspace, artifactDir, locale, t, accepted } = test;
  const policy = await inferArtifactPolicy(workspace, goal, t);
  const before = await snapshotArtifacts(artifactDir);
  const result = await test.use();
  const artifact = newArtifactInfo(before, await snapshotArtifacts(artifactDir), policy);

  const played = await test.journeys;

  const report = result.ok ? result.json.report : undefined;
  const { steps = [], hasTypedAddress = false } = report ?? {};
  const readText = steps
    .map(({ text }) => text)
    .join('\n')
    .slice(0, MAX_TEXT);
  const visibleText = readText.replace(/\s+/g, ' ').trim().slice(0, MAX_SHOWN_TEXT);
  const { failures, ...verdict } = judgeReport(
    { findings: report?.findings ?? [], ...readPlayed(played) },
    locale,
    accepted,
  );
  const hasPassed = verdict.passed.length > 0 && verdict.misses.length === 0;

  const needsFile = appWorksOnUserFiles(workspace);
  const marker = findFailureMarker({
    before: steps[0]?.text ?? '',
    after: readText,
    hadRealInput: hasTypedAddress && !needsFile,
  });
  // Words only hint at a failure, unless they answer the user's own address.
  if (marker && !hasPassed) {
    const text = t('failure.shownByPage', { marker });
    if (hasTypedAddress) failures.push(text);
    else addDoubts(verdict, [text], accepted);
  }
  if (!artifact && !needsFile && appExpectsFileOutput(workspace)) {
    const text = t('failure.noOutput', { label: policy.label });
    if (hasPassed) addDoubts(verdict, [text], accepted);
    else failures.push(text);
  }
  const hasTimedOut = result.status === TIMED_OUT;
  if (!result.ok && !hasTimedOut) {
    failures.push(t('failure.unfinished', { error: result.error }));
  }

  const evidence: FunctionalEvidence = {
    interaction: {
      ok: result.ok,
      status: result.status,
      error: result.error || null,
      steps: steps.map(({ action: type }) => ({ ok: true, type })),
      visibleText,
    },
    functionalRan: true,
    functionalSucceeded: failures.length === 0,
    verdict,
    hasTimedOut:
      hasTimedOut ||
      (!played.ok && played.status !== INVALID) ||
      report?.findings.some(({ kind }) => kind === 'hung') === true,
    functionalArtifactPolicy: policy,
    ...(artifact && {
      functionalProducedBytes: artifact.bytes,
      functionalArtifactPath: artifact.path,
    }),
  };
  if (failures.length === 0) return evidence;
  evidence.functionalFailure = t('failure.withPageText', {
    reasons: failures.join(t('failure.separator')),
    text: visibleText,
  });
  if (result.status === 0) evidence.functionalFailureCategory = 'desktop_unavailable';
  else if (externalResourceFailure.test(readText)) {
    evidence.functionalFailureCategory = 'external_resource_method_failure';
  }
  return evidence;
}

function readPlayed(result: Awaited<FunctionalTest['journeys']>): PlayedJourneys {
  if (!result.ok) return { journeys: [], journeysError: result.error };
  const { results: journeys } = result.json;
  return journeys.length > 0 ? { journeys } : { journeys, journeysError: '' };
}
