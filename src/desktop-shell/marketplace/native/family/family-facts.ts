// What the detail page and its tree views derive from a family's records.
import type { MarketVariant } from '../../../../../contracts/marketplace/records.ts';
import type { Locale } from '../../../../../contracts/texts/translator.ts';
import type { FamilyDetail } from '../../../../store/marketplace-store.ts';
import { translators } from '../../../../texts/catalog.ts';
import { formatDate } from '../format.ts';

export const STAR_MAP = { side: 460, center: 230, radius: 160 };

export const nameOf = (variant: MarketVariant) => variant.author_name || variant.author_id;

/** Newest first. */
export const releasesOf = (detail: FamilyDetail, variant: MarketVariant) =>
  detail.releasesByVariant.get(variant.variant_id) ?? [];

export const isRoot = ({ family }: FamilyDetail, variant: MarketVariant) =>
  variant.variant_id === family.root_variant_id;

/** The root, then the others from oldest to newest. */
export const sortVariants = (detail: FamilyDetail) =>
  detail.variants.toSorted(
    (a, b) =>
      Number(isRoot(detail, b)) - Number(isRoot(detail, a)) ||
      a.created_at.localeCompare(b.created_at),
  );

export function variantSummary(detail: FamilyDetail, variant: MarketVariant, locale: Locale) {
  const t = translators[locale];
  const [latest] = releasesOf(detail, variant);
  return (
    latest?.changelog?.trim() ||
    detail.family.description?.trim() ||
    (latest
      ? t('marketBrowse.updated', { date: formatDate(latest.created_at, locale) })
      : t('marketBrowse.maintained', { name: nameOf(variant) }))
  );
}

/** Spreads the forks over one ring. `from` is where the parent is; missing if that is unknown. */
export function placeStars(detail: FamilyDetail) {
  const { center, radius } = STAR_MAP;
  const rootId = detail.family.root_variant_id;
  const stars = detail.variants
    .filter((variant) => !isRoot(detail, variant))
    .map((variant, index, { length }) => {
      const angle = (index / length) * 2 * Math.PI - Math.PI / 2;
      const at = { x: center + radius * Math.cos(angle), y: center + radius * Math.sin(angle) };
      return { variant, at };
    });
  const places = new Map(stars.map(({ variant, at }) => [variant.variant_id, at]));
  places.set(rootId, { x: center, y: center });
  return stars.map((star) => ({
    ...star,
    from: places.get(star.variant.parent_variant_id || rootId),
  }));
}

export function familyStatistics(detail: FamilyDetail) {
  const releases = [...detail.releasesByVariant.values()].flat();
  const times = releases.map((release) => release.created_at).sort();
  const sizes = releases.flatMap((release) => release.artifact_size || []);
  return {
    versions: releases.length,
    authors: new Set(detail.variants.map((variant) => variant.author_id)).size,
    firstRelease: times[0],
    lastUpdate: times.at(-1),
    averageSize: sizes.length ? sizes.reduce((sum, size) => sum + size) / sizes.length : undefined,
  };
}
