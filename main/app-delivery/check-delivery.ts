// Checks an app that the agent has announced, and words the repair request for what is wrong.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findSyntaxErrors } from '@kivostrell/kivoagent/files/syntax-errors';
import type { DeliveryCheck } from '../../contracts/ipc/app-delivery.ts';
import { fillFeedbackText } from '../../contracts/markers/feedback-texts.ts';
import { lintManifestExports } from '../../contracts/mcp-export/lint-exports.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { listAppFiles } from '../../contracts/package/read-app-folder.ts';
import { buildSandboxFeedbackMessage } from '../../contracts/page-checks/sandbox-feedback.ts';
import { scanViolations, type Violation } from '../../contracts/page-checks/scan-violations.ts';
import { isText } from '../../contracts/records.ts';
import { isCritical, reviewPackage } from '../../contracts/review/review.ts';
import { buildValidationFeedback } from '../../contracts/review/review-texts.ts';
import {
  buildRuntimeValidationFeedback,
  type RuntimeValidationError,
} from '../../contracts/review/runtime-feedback.ts';
import { breaksLoad, describeLoadError } from '../../contracts/review/trial-errors.ts';
import { isOwnScript, withScripts } from '../../contracts/review/with-scripts.ts';
import {
  BLOCKED_CALL_NAMES,
  findBlockedCalls,
} from '../../contracts/static-checks/blocked-calls.ts';
import { describeStaticBug, findStaticBugs } from '../../contracts/static-checks/find-bugs.ts';
import type { PageManifest } from '../../contracts/static-checks/load-page.ts';
import { readCode } from '../../contracts/static-checks/read-code.ts';
import { type AppManifest, readServedManifest } from '../app-content/served-folder.ts';
import { resolveAppDir, resolveInside } from '../app-home/app-paths.ts';
import { renderInSandbox } from '../cli-bridge/workspace-sandbox.ts';
import { findAppErrors } from '../engine-bridge/app-errors.ts';
import { testDelivery } from './test-delivery.ts';

type Defects = NonNullable<DeliveryCheck['defects']>;

/** Generous, because a working page that a busy machine loads slowly must not be sent to repair. */
const TRIAL_TIMEOUT_MS = 20_000;

export async function checkDelivery(appId: string, round: number): Promise<DeliveryCheck> {
  const folder = resolveAppDir(appId);
  const manifest = readServedManifest(folder) ?? {};
  const entry = isText(manifest.entry) ? manifest.entry : 'index.html';
  const page = await readFile(resolveInside(folder, entry) ?? '', 'utf8').catch(() => '');
  const contentHash = createHash('sha256').update(page).digest('hex');
  if (!page.trim()) {
    const defects = rejectPackage(appId, [`apps/${appId}/${entry} is missing or empty`]);
    return { contentHash, violations: [], defects };
  }
  const source = withScripts(page, await readScripts(folder));
  const violations = withoutLookalikes(scanViolations(source), source);
  const defects =
    (await findBreakage(appId, manifest, source, round)) ??
    describeViolations(appId, violations) ??
    reviewRules(appId, manifest, source, round) ??
    // The sandbox opens no other page.
    (entry === 'index.html' ? await findLoadErrors(appId, round) : undefined) ??
    findCodeBugs(appId, { ...manifest, entry }, round);
  if (defects) return { contentHash, violations, defects };
  return { contentHash, violations, ...(await testDelivery(appId, round)) };
}

/** The scan reads text: it takes `trip.location.replace()` for a navigation. */
function withoutLookalikes(violations: Violation[], source: string): Violation[] {
  const calls = new Set<string>(findBlockedCalls(source).map(({ name }) => name));
  const areCalls = new Set<string>(BLOCKED_CALL_NAMES);
  return violations.filter(({ label }) => !areCalls.has(label) || calls.has(label));
}

function readScripts(folder: string): Promise<string[]> {
  const paths = listAppFiles(folder).filter(isOwnScript);
  return Promise.all(paths.map((path) => readFile(join(folder, path), 'utf8')));
}

async function findBreakage(
  appId: string,
  manifest: AppManifest,
  source: string,
  round: number,
): Promise<Defects | undefined> {
  const folder = resolveAppDir(appId);
  const { errors: syntaxErrors } = await findSyntaxErrors(folder);
  const packageErrors = await findAppErrors(folder);
  if (packageErrors.length === 0) packageErrors.push(...checkManifestUse(appId, manifest, source));
  if (packageErrors.length > 0) return rejectPackage(appId, [...packageErrors, ...syntaxErrors]);
  return describeErrors(appId, round, syntaxErrors, {
    isBroken: true,
    category: 'syntax_error',
    phase: 'parse',
    suggestedFix: 'Correct the file at that place, then run check_syntax.',
  });
}

async function findLoadErrors(appId: string, round: number): Promise<Defects | undefined> {
  const { errors } = await renderInSandbox(resolveAppDir(appId), TRIAL_TIMEOUT_MS);
  return describeErrors(appId, round, errors.filter(breaksLoad).map(describeLoadError), {
    isBroken: true,
    category: 'runtime_error',
    phase: 'init',
    suggestedFix: 'Make the page load without this error, also before it has any stored data.',
  });
}

/** Bugs that show only once the user gets to them. */
function findCodeBugs(appId: string, manifest: PageManifest, round: number): Defects | undefined {
  const files = readCode(resolveAppDir(appId));
  return describeErrors(appId, round, findStaticBugs(files, manifest).map(describeStaticBug), {
    isBroken: false,
    category: 'runtime_error',
    phase: 'interaction',
    suggestedFix: 'Correct the name, or add what it stands for.',
  });
}

function describeErrors(
  appId: string,
  round: number,
  problems: string[],
  {
    isBroken,
    ...cause
  }: Pick<RuntimeValidationError, 'category' | 'phase' | 'suggestedFix'> & { isBroken: boolean },
): Defects | undefined {
  const blockers = problems.map((message) => ({
    ...cause,
    impact: 'blocker' as const,
    message,
    patchScope: 'script:general',
  }));
  const feedback = buildRuntimeValidationFeedback(appId, blockers, round);
  return feedback ? { isBroken, problems, feedback } : undefined;
}

/** What a manifest can get wrong while being valid in itself. */
function checkManifestUse(appId: string, manifest: AppManifest, source: string): string[] {
  if (!existsSync(join(resolveAppDir(appId), 'manifest.json'))) return [];
  const id = String(manifest.id);
  if (id !== appId && normalizeV2IdToV1AppId(id) !== appId) {
    return [`manifest.json: id is "${id}", but the app's folder is "${appId}"`];
  }
  if (!manifest.exports) return [];
  const { issues } = lintManifestExports(manifest, { source });
  return issues.filter(({ severity }) => severity === 'fatal').map(({ message }) => message);
}

function rejectPackage(appId: string, problems: string[]): Defects {
  const lines = problems.map((problem) => `- ${problem}`);
  const feedback = [fillFeedbackText('validation_failed', { appId }), '', ...lines].join('\n');
  return { isBroken: true, problems, feedback };
}

function describeViolations(appId: string, violations: Violation[]): Defects | undefined {
  if (violations.length === 0) return undefined;
  const problems = violations.map(({ label, count }) => `${label} ×${count}`);
  return { isBroken: false, problems, feedback: buildSandboxFeedbackMessage(appId, violations) };
}

function reviewRules(
  appId: string,
  manifest: AppManifest,
  source: string,
  round: number,
): Defects | undefined {
  const review = reviewPackage(`deliver_${appId}_pipeline`, source, manifest, {}, round);
  if (review.passed) return undefined;
  const problems = review.violations.filter(isCritical).map(({ message }) => message);
  const note =
    'Line numbers beyond the end of index.html are in the script files: search for the text.';
  const feedback = `${buildValidationFeedback(review, round)}\n${note}`;
  return { isBroken: false, problems, feedback };
}
