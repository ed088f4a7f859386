// Reads what is published. A delisted family, with all its variants, is hidden from everyone.
import type {
  MarketFamily,
  MarketListing,
  MarketRelease,
  MarketVariant,
  PublisherReleaseRow,
} from '../../../contracts/marketplace/records.ts';
import type { Database } from './database.ts';
import { ApiError, notFound } from './errors.ts';

type FamilyRow = MarketFamily & { details: string };
type ReleaseRow = MarketRelease & { capabilities: string; has_image: number };

const families = `SELECT family_id, dna_id, created_by, display_name AS created_by_name,
  root_variant_id, details FROM families JOIN publishers ON publisher_id = created_by`;
const variants = `SELECT variant_id, family_id, author_id, display_name AS author_name, created_at,
  parent_variant_id, current_release_id, forked_from_release_id, 'active' AS status
  FROM variants JOIN families USING (family_id) JOIN publishers ON publisher_id = author_id
  WHERE is_listed`;
const releasesInFamilies =
  'releases JOIN variants USING (variant_id) JOIN families USING (family_id)';
const releases = `SELECT release_id, variant_id, family_id, version, releases.created_at, changelog,
  artifact_sha256, artifact_size, manifest_app_id, capabilities,
  release_id IN (SELECT release_id FROM images) AS has_image FROM ${releasesInFamilies}`;
/** A release that somebody is reviewing outlasts the delisting of its family. */
const isAvailable = '(is_listed OR is_pinned)';

export class Catalog {
  readonly #db: Database;

  constructor(db: Database) {
    this.#db = db;
  }

  /** The most recently updated family comes first. A listing shows its root variant. */
  listFamilies(): MarketListing[] {
    const listings = this.#db.all<FamilyRow>(`${families} WHERE is_listed`).map((row) => {
      const all = this.listVariants(row.family_id);
      const root = all.find(({ variant_id }) => variant_id === row.root_variant_id);
      return {
        family: toFamily(row),
        primary_variant: root,
        latest_release: this.getRelease(root?.current_release_id ?? ''),
        variant_count: all.length,
      };
    });
    return listings.sort((a, b) =>
      b.latest_release.created_at.localeCompare(a.latest_release.created_at),
    );
  }

  /** Only its creator can still read a delisted family, to publish it again. */
  getFamily(familyId: string, readerId = ''): MarketFamily {
    const row = this.#db.get<FamilyRow>(
      `${families} WHERE family_id = ? AND (is_listed OR created_by = ?)`,
      ...[familyId, readerId],
    );
    if (!row) throw notFound('app');
    return toFamily(row);
  }

  listVariants(familyId: string): MarketVariant[] {
    return this.#db.all(`${variants} AND family_id = ? ORDER BY variants.rowid`, familyId);
  }

  getVariant(variantId: string): MarketVariant {
    const variant = this.#db.get<MarketVariant>(`${variants} AND variant_id = ?`, variantId);
    if (!variant) throw notFound('variant');
    return variant;
  }

  listReleases(variantId: string): MarketRelease[] {
    const sql = `${releases} WHERE is_listed AND variant_id = ? ORDER BY releases.rowid DESC`;
    return this.#db.all<ReleaseRow>(sql, variantId).map(toRelease);
  }

  getRelease(releaseId: string): MarketRelease {
    const sql = `${releases} WHERE ${isAvailable} AND release_id = ?`;
    const row = this.#db.get<ReleaseRow>(sql, releaseId);
    if (!row) throw notFound('release');
    return toRelease(row);
  }

  getImage(releaseId: string) {
    const image = this.#db.get<{ content_type: string; bytes: Uint8Array<ArrayBuffer> }>(
      'SELECT content_type, bytes FROM images WHERE release_id = ?',
      this.getRelease(releaseId).release_id,
    );
    if (!image) throw notFound('image');
    return image;
  }

  hasArtifact(sha256: string): boolean {
    const sql = `SELECT 1 FROM ${releasesInFamilies} WHERE ${isAvailable} AND artifact_sha256 = ?`;
    return Boolean(this.#db.get(sql, sha256));
  }

  /** This service has no review: a release is listed as soon as its package is verified. */
  listOwnReleases(publisherId: string): PublisherReleaseRow[] {
    return this.#db.all(
      `SELECT release_id, variant_id, family_id, manifest_app_id, version, releases.created_at,
       'listed' AS review_status, '' AS review_notes, details ->> 'title' AS family_title
       FROM ${releasesInFamilies}
       WHERE is_listed AND author_id = ? AND release_id = current_release_id
       ORDER BY releases.rowid DESC`,
      publisherId,
    );
  }

  pin(releaseId: string): void {
    const { release_id } = this.getRelease(releaseId);
    this.#db.run('UPDATE releases SET is_pinned = 1 WHERE release_id = ?', release_id);
  }

  delist(familyId: string, publisherId: string): void {
    if (this.getFamily(familyId).created_by !== publisherId) {
      const message = 'Only the publisher who first published this app can delist it.';
      throw new ApiError(403, 'E_FORBIDDEN', message);
    }
    this.#db.run('UPDATE families SET is_listed = 0 WHERE family_id = ?', familyId);
  }
}

function toFamily({ details, ...family }: FamilyRow): MarketFamily {
  return { ...JSON.parse(details), ...family };
}

function toRelease({ capabilities, has_image, ...release }: ReleaseRow): MarketRelease {
  const preview_image_path = `/api/marketplace/releases/${release.release_id}/image`;
  return {
    ...release,
    capability_summary: JSON.parse(capabilities),
    ...(has_image ? { preview_image_path } : {}),
  };
}
