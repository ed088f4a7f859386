// Checks an app that the agent has announced, and words the repair request for what is wrong.
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { findSyntaxErrors } from '@kivostrell/kivoagent/files/syntax-errors';
import type { DeliveryCheck } from '../../contracts/ipc/app-delivery.ts';
import { fillFeedbackText } from '../../contracts/markers/feedback-texts.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { readAppFolder } from '../../contracts/package/read-app-folder.ts';
import { isText } from '../../contracts/records.ts';
import { isBlocking } from '../../contracts/review/check-app.ts';
import { buildSandboxFeedbackMessage } from '../../contracts/review/sandbox-feedback.ts';
import { breaksLoad, describeLoadError } from '../../contracts/review/trial-errors.ts';
import { scanApp, type Violation } from '../../contracts/static-checks/scan-violations.ts';
import { type AppManifest, readServedManifest } from '../app-content/served-folder.ts';
import { resolveAppDir, resolveInside } from '../app-home/app-paths.ts';
import { renderInSandbox } from '../cli-bridge/workspace-sandbox.ts';
import { checkAppFolder } from '../engine-bridge/app-errors.ts';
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
    const problem = `apps/${appId}/${entry} is missing or empty`;
    return { contentHash, defects: describeProblems(appId, [problem], true) };
  }
  const violations = scanApp(readAppFolder(folder), entry);
  const defects =
    (await findFileErrors(appId, manifest, violations)) ??
    // The sandbox opens no other page.
    (entry === 'index.html' ? await findLoadErrors(appId) : undefined);
  if (defects) return { contentHash, violations, defects };
  return { contentHash, violations, ...(await testDelivery(appId, round)) };
}

async function findFileErrors(
  appId: string,
  manifest: AppManifest,
  violations: Violation[],
): Promise<Defects | undefined> {
  const folder = resolveAppDir(appId);
  const { errors: syntaxErrors } = await findSyntaxErrors(folder);
  const findings = checkAppFolder(folder).filter(isBlocking);
  const { id } = manifest;
  const isForeign = isText(id) && id !== appId && normalizeV2IdToV1AppId(id) !== appId;
  const problems = [
    ...(isForeign ? [`manifest.json: id is "${id}", but the app's folder is "${appId}"`] : []),
    ...syntaxErrors,
    ...findings.map(({ message }) => message),
  ];
  if (problems.length === 0) return undefined;
  const isInvalid = findings.some(({ rule }) => rule === 'manifest' || rule === 'package');
  const isBroken = isForeign || isInvalid || syntaxErrors.length > 0;
  const defects = describeProblems(appId, problems, isBroken);
  if (violations.length === 0) return defects;
  const places = ['## All findings of the check', '', ...problems.map((one) => `- ${one}`)];
  const feedback = `${buildSandboxFeedbackMessage(appId, violations)}\n\n${places.join('\n')}`;
  return { ...defects, feedback };
}

async function findLoadErrors(appId: string): Promise<Defects | undefined> {
  const { errors } = await renderInSandbox(resolveAppDir(appId), TRIAL_TIMEOUT_MS);
  const problems = errors.filter(breaksLoad).map(describeLoadError);
  if (problems.length === 0) return undefined;
  const defects = describeProblems(appId, problems, true);
  const advice = 'Make the page load without these errors, also before it has any stored data.';
  return { ...defects, feedback: `${defects.feedback}\n\n${advice}` };
}

/** `isBroken`: the app cannot run at all. */
function describeProblems(appId: string, problems: string[], isBroken: boolean): Defects {
  const lines = problems.map((problem) => `- ${problem}`);
  const feedback = [fillFeedbackText('validation_failed', { appId }), '', ...lines].join('\n');
  return { isBroken, problems, feedback };
}
