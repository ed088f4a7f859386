// Uses the app's main action for real, and judges it by the page's text and the files it wrote.
import type { InteractionStep } from '../../contracts/cli-bridge/runtime.ts';
import {
  type ArtifactPolicy,
  appExpectsFileOutput,
  appWorksOnUserFiles,
  inferArtifactPolicy,
  newArtifactInfo,
  snapshotArtifacts,
} from './artifacts.ts';
import { findFailureMarker } from './failure-markers.ts';
import { buildFunctionalSteps, extractExampleInput, typesPlaceholder } from './interaction-plan.ts';
import {
  collectInteractionReadText,
  type InteractionResult,
  readInitialText,
  type SandboxInteractionSummary,
  summarizeSandboxInteract,
} from './interaction-summary.ts';
import type { SelfTestTranslator } from './texts.ts';
import type { VisualProbeControl } from './visual-probe.ts';

export interface FunctionalEvidence {
  /** Null when nothing was clicked or typed. */
  interaction: SandboxInteractionSummary | null;
  functionalRan?: boolean;
  functionalSucceeded?: boolean;
  functionalFailure?: string;
  /** The app can't obtain an outside resource the way it tries to, or the test could not run. */
  functionalFailureCategory?: 'external_resource_method_failure' | 'desktop_unavailable';
  functionalArtifactPolicy?: ArtifactPolicy;
  functionalProducedBytes?: number;
  functionalArtifactPath?: string;
}

interface FunctionalTest {
  goal: string;
  workspace: string;
  artifactDir: string;
  controls: VisualProbeControl[];
  waitMs: number;
  t: SelfTestTranslator;
  interact(steps: InteractionStep[]): Promise<InteractionResult>;
}

const resource = '(?:视频|媒体|资源|链接|URL|download|extract|fetch|media|video|resource)';
const refusal = '不支持|unsupported|not supported|失败|出错|未能|无法|找不到';
const absence = 'no .*(?:url|link|artifact|file)|could not find';
const externalResourceFailure = new RegExp(
  `${resource}.{0,80}(?:${refusal}|${absence})|(?:${refusal}).{0,80}${resource}`,
  'i',
);

export async function runFunctionalTest(test: FunctionalTest): Promise<FunctionalEvidence> {
  const { goal, workspace, artifactDir, controls, waitMs, t } = test;
  const policy = await inferArtifactPolicy(workspace, goal, t);
  const before = await snapshotArtifacts(artifactDir);
  const steps = buildFunctionalSteps(controls, extractExampleInput(goal), waitMs);
  const result = await test.interact(steps);
  const artifact = newArtifactInfo(before, await snapshotArtifacts(artifactDir), policy);

  const interaction = summarizeSandboxInteract(result);
  const readText = collectInteractionReadText(result);
  const needsFile = appWorksOnUserFiles(workspace);
  const marker = findFailureMarker({
    before: readInitialText(result),
    after: readText,
    hadRealInput: !needsFile && !typesPlaceholder(steps),
  });
  const lacksOutput = !artifact && !needsFile && appExpectsFileOutput(workspace);
  const reasons = [
    !interaction.ok && t('failure.unfinished', { error: `${interaction.error}` }),
    /E_TIMEOUT|timed out/.test(interaction.error ?? '') && t('failure.hungAfterUse'),
    marker && t('failure.shownByPage', { marker }),
    lacksOutput && t('failure.noOutput', { label: policy.label }),
  ].filter(Boolean);

  const evidence: FunctionalEvidence = {
    interaction,
    functionalRan: true,
    functionalSucceeded: reasons.length === 0,
    functionalArtifactPolicy: policy,
    ...(artifact && {
      functionalProducedBytes: artifact.bytes,
      functionalArtifactPath: artifact.path,
    }),
  };
  if (reasons.length === 0) return evidence;
  evidence.functionalFailure = t('failure.withPageText', {
    reasons: reasons.join(t('failure.separator')),
    text: interaction.visibleText,
  });
  if (result.status === 0) evidence.functionalFailureCategory = 'desktop_unavailable';
  else if (externalResourceFailure.test(readText)) {
    evidence.functionalFailureCategory = 'external_resource_method_failure';
  }
  return evidence;
}
