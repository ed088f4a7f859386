// The review of another variant's release, which the agent can merge into the branch copy.
import type { PreparedPrompt } from '../../../contracts/authoring/page-messages.ts';
import { quotable } from '../../../contracts/authoring/request-text.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isText } from '../../../contracts/records.ts';
import { t } from '../../store/translate.ts';
import { readPreference, writePreference } from '../../store/ui/preferences.ts';

export interface IncomingBranchReview {
  variantId: string;
  releaseId: string;
  label: string;
  /** The folders are empty when they are not known. */
  incomingDir: string;
  branchDir: string;
  mainDir: string;
}

/** A key stands for one release, so a newer release of an ignored variant shows up again. */
export const incomingBranchReviewKey = (release: { variantId: string; releaseId: string }) =>
  `${release.variantId}:${release.releaseId}`;

const storageKeyOf = (appId: string) => `kivostrell:ignored-incoming-branches:${appId}`;

export function readIgnoredIncomingBranchKeys(appId: string): string[] {
  const stored = parseJson(readPreference(storageKeyOf(appId)) ?? '');
  return Array.isArray(stored) ? stored.filter(isText) : [];
}

export const writeIgnoredIncomingBranchKeys = (appId: string, keys: readonly string[]) =>
  writePreference(storageKeyOf(appId), JSON.stringify(keys));

/**
 * The agent is confined to its workspace, a copy of the branch, so the other two folders go along
 * as references.
 */
export function withMergeContext(
  prompt: string,
  review: IncomingBranchReview | undefined,
): PreparedPrompt {
  if (!review?.incomingDir || !review.branchDir) return { prompt };
  const { incomingDir, branchDir, mainDir } = review;
  const label = quotable(review.label);
  const main = mainDir ? t('branch.mainDirRule', { mainDir }) : t('branch.mainRule');
  const context = t('branch.mergeContext', { label, incomingDir, branchDir, main });
  return { prompt: `${prompt}\n\n${context}`, localPaths: [incomingDir, mainDir].filter(Boolean) };
}
