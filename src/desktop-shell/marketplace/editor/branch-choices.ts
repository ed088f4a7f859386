// Which variants of an app's family the editor offers for review.
import type {
  InstalledMarketplaceLineage,
  MarketVariant,
} from '../../../../contracts/marketplace/records.ts';
import type { FamilyDetail } from '../../../store/marketplace-store.ts';
import type { Translate } from '../../../texts/catalog.ts';
import type { AppBranchChoice } from '../../branch/AppBranchTabBar.tsx';
import { incomingBranchReviewKey } from '../../branch/incoming-review.ts';
import { nameOf, releasesOf } from '../native/family/family-facts.ts';

export const CURRENT_BRANCH_CHOICE_ID = 'current-branch';

export interface AppFamily {
  lineage?: InstalledMarketplaceLineage;
  detail?: FamilyDetail;
}

export const currentReleaseForVariant = (detail: FamilyDetail, variant: MarketVariant) =>
  releasesOf(detail, variant).find(({ release_id }) => release_id === variant.current_release_id);

/** The user's own branch, then the other variants, the most recently released first. */
export function appBranchChoices(
  { lineage, detail }: AppFamily,
  ignoredKeys: readonly string[],
  t: Translate,
): AppBranchChoice[] {
  const current: AppBranchChoice = {
    id: CURRENT_BRANCH_CHOICE_ID,
    label: t('marketEditor.currentBranch'),
    sublabel: lineage?.releaseId ? t('marketEditor.installed') : undefined,
    kind: 'current',
  };
  if (!lineage || detail?.family.family_id !== lineage.familyId) return [current];

  const isIgnored = ({ variant_id: variantId, current_release_id: releaseId }: MarketVariant) =>
    releaseId && ignoredKeys.includes(incomingBranchReviewKey({ variantId, releaseId }));
  const timeOf = (variant: MarketVariant) => (releasesOf(detail, variant)[0] ?? variant).created_at;
  const incoming = detail.variants
    .filter(
      (one) => one.status === 'active' && one.variant_id !== lineage.variantId && !isIgnored(one),
    )
    .sort((a, b) => timeOf(b).localeCompare(timeOf(a)))
    .map((variant, index): AppBranchChoice => {
      const version = currentReleaseForVariant(detail, variant)?.version;
      return {
        id: variant.variant_id,
        label: nameOf(variant),
        sublabel: version
          ? t('marketEditor.unmergedVersion', { version })
          : t('marketEditor.unmerged'),
        disabled: !variant.current_release_id,
        kind: 'incoming',
        accentColor: index % 2 === 0 ? '#0A84FF' : '#FF453A',
      };
    });
  return [current, ...incoming];
}
