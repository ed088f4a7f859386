import type {
  PublishDecision,
  PublisherReleaseRow,
} from '../../../../../contracts/marketplace/records.ts';
import type { Translate } from '../../../../texts/catalog.ts';

type ReviewState = 'reviewPending' | 'reviewApproved' | 'reviewRejected';

const REVIEW_STATES = new Map<string, ReviewState>([
  ['pending', 'reviewPending'],
  ['pending_scan', 'reviewPending'],
  ['pending_review', 'reviewPending'],
  ['manual_review', 'reviewPending'],
  ['approved', 'reviewApproved'],
  ['listed', 'reviewApproved'],
  ['rejected', 'reviewRejected'],
  ['revoked', 'reviewRejected'],
]);

export const reviewStateOf = (status = '') => REVIEW_STATES.get(status);

/** Never taken from the app's update source, which may name somebody else's family. */
export const ownReleaseOf = (rows: readonly PublisherReleaseRow[], appId: string) =>
  rows
    .filter((row) => row.manifest_app_id === appId)
    .sort((a, b) => b.created_at.localeCompare(a.created_at))[0];

/** 1.0.9 becomes 1.0.10. A version that does not have three parts stays as it is. */
export function bumpPatch(version: string): string {
  const parts = version.split('.');
  const patch = Number.parseInt(parts[2] ?? '', 10);
  if (parts.length !== 3 || Number.isNaN(patch)) return version;
  return `${parts[0]}.${parts[1]}.${patch + 1}`;
}

export function successMessage({ kind, version }: PublishDecision, t: Translate): string {
  if (kind === 'create_release') return `${t('marketPublish.newRelease')} v${version}`;
  return t(kind === 'create_family' ? 'marketPublish.createdFamily' : 'marketPublish.newBranch');
}
