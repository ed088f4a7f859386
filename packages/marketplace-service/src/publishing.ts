// A release starts as a draft. Its family, variant and release rows appear only when its package
// has arrived and been confirmed, so a publish that breaks off leaves nothing in the catalog.
import { randomBytes, randomUUID } from 'node:crypto';
import semver from 'semver';
import { resolveLocalizedString, withTranslations } from '../../../contracts/locales.ts';
import type { KivoManifestV2 } from '../../../contracts/manifest/types.ts';
import { lineageOf } from '../../../contracts/package/lineage.ts';
import {
  decidePublishAction,
  type PublishDecision,
  type PublishDecisionRequest,
} from '../../../contracts/publish/publish-decision.ts';
import type { Artifacts } from './artifacts.ts';
import type { Database } from './database.ts';
import { ApiError, notFound } from './errors.ts';
import { readDataUrl } from './images.ts';
import {
  ID_RE,
  MAX_DESCRIPTION_LENGTH,
  MAX_TITLE_LENGTH,
  type ReleaseRequest,
} from './publish-requests.ts';

interface Family {
  family_id: string;
  dna_id: string;
  created_by: string;
  root_variant_id: string;
  details: string;
  is_listed: number;
}

interface Variant {
  variant_id: string;
  family_id: string;
  author_id: string;
  current_release_id: string | null;
}

interface Release {
  release_id: string;
  variant_id: string;
  version: string;
}

interface Draft {
  release_id: string;
  publisher_id: string;
  artifact_sha256: string;
  request: string;
}

const DRAFT_LIFETIME_MS = 3600_000;
/** A slow upload may still be confirmed after its link has expired. */
const ABANDONED_AFTER_MS = 24 * 3600_000;
const MAX_DRAFTS_PER_PUBLISHER = 20;

export class Publishing {
  readonly #db: Database;
  readonly #artifacts: Artifacts;

  constructor(db: Database, artifacts: Artifacts) {
    this.#db = db;
    this.#artifacts = artifacts;
  }

  decide(request: PublishDecisionRequest, publisherId: string): PublishDecision {
    const family = this.#family('dna_id', request.dna_id);
    const variant = family && this.#variantOfLineage(family, request.dna_variant_id, publisherId);
    const wanted = request.dna_variant_id ?? '';
    // The desktop recognises a fork by comparing the variant id in its manifest with ours.
    const variant_id = ID_RE.test(wanted) && !this.#variant(wanted) ? wanted : randomUUID();
    return decidePublishAction(request, {
      existing_family: family,
      existing_variant: variant,
      latest_release: this.#release(variant?.current_release_id),
      current_user_id: publisherId,
      proposeNewIds: () => ({ family_id: randomUUID(), variant_id }),
    });
  }

  createDraft(request: ReleaseRequest, publisher_id: string) {
    this.#check(request, publisher_id);
    this.#db.run('DELETE FROM drafts WHERE expires_at <= ?', Date.now());
    const open = this.#db.all('SELECT 1 FROM drafts WHERE publisher_id = ?', publisher_id);
    if (open.length >= MAX_DRAFTS_PER_PUBLISHER) {
      throw new ApiError(
        429,
        'E_RATE_LIMITED',
        'Too many unfinished uploads. Try again in an hour.',
      );
    }
    const draft = {
      release_id: randomUUID(),
      publisher_id,
      artifact_sha256: request.artifact_sha256,
      upload_key: randomBytes(32).toString('base64url'),
      expires_at: Date.now() + DRAFT_LIFETIME_MS,
      request: JSON.stringify(request),
    };
    this.#db.insert('drafts', draft);
    return draft;
  }

  /** The size that the draft announced. An upload proves its right by the draft's key or by a login. */
  authorizeUpload(sha256: string, proof: 'upload_key' | 'publisher_id', value: string): number {
    const draft = this.#db.get<Draft>(
      `SELECT * FROM drafts WHERE artifact_sha256 = ? AND ${proof} = ? AND expires_at > ?`,
      ...[sha256, value, Date.now()],
    );
    if (!draft)
      throw new ApiError(403, 'E_UPLOAD_EXPIRED', 'No release is waiting for this package.');
    return (JSON.parse(draft.request) as ReleaseRequest).artifact_size;
  }

  confirm(releaseId: string, sha256: string, publisherId: string): void {
    const draft = this.#db.get<Draft>('SELECT * FROM drafts WHERE release_id = ?', releaseId);
    if (draft?.publisher_id !== publisherId) throw notFound('release');
    const manifest = draft.artifact_sha256 === sha256 && this.#artifacts.readManifest(sha256);
    if (!manifest) throw new ApiError(409, 'E_NOT_UPLOADED', 'The package has not arrived.');
    const request: ReleaseRequest = JSON.parse(draft.request);
    checkManifest(manifest, request);
    this.#db.transaction(() => {
      // Another release may have been confirmed during the upload.
      this.#check(request, publisherId);
      this.#commit(releaseId, request, manifest, publisherId);
    });
  }

  /** Removes the packages that were uploaded but never confirmed. */
  async removeAbandonedUploads(): Promise<void> {
    const endedBefore = Date.now() - ABANDONED_AFTER_MS;
    this.#db.run('DELETE FROM drafts WHERE expires_at <= ?', endedBefore);
    const isUsed = (sha256: string) =>
      ['releases', 'drafts'].some((table) =>
        this.#db.get(`SELECT 1 FROM ${table} WHERE artifact_sha256 = ?`, sha256),
      );
    await this.#artifacts.removeUnused(isUsed, endedBefore);
  }

  /** The decision comes back from the client, so nothing in it is taken on trust. */
  #check(request: ReleaseRequest, publisherId: string): void {
    const { decision, publish_context: context } = request;
    if (decision.kind === 'create_family') {
      const isTaken =
        this.#family('dna_id', context.dna_id) ??
        this.#family('family_id', decision.proposed_family_id) ??
        this.#variant(decision.proposed_variant_id);
      if (isTaken) throw stale();
      return;
    }

    const family = this.#family('family_id', decision.family_id);
    if (!family) throw notFound('app');
    if (!family.is_listed && family.created_by !== publisherId) {
      throw new ApiError(409, 'E_DELISTED', 'The publisher of this app has delisted it.');
    }
    if (decision.kind === 'create_release') {
      const variant = this.#variant(decision.variant_id);
      if (variant?.author_id !== publisherId || variant.family_id !== family.family_id) {
        throw new ApiError(403, 'E_FORBIDDEN', 'This variant belongs to another publisher.');
      }
      const previous = this.#release(variant.current_release_id);
      if (previous?.release_id !== request.expected_previous_release_id) throw stale();
      if (previous && !semver.gt(request.version, previous.version)) {
        const message = `The version must be higher than the published ${previous.version}.`;
        throw new ApiError(409, 'E_VERSION_NOT_HIGHER', message);
      }
    } else {
      const known = this.#variantOfLineage(family, context.dna_variant_id, publisherId);
      if (known?.author_id === publisherId || this.#variant(decision.proposed_variant_id)) {
        throw stale();
      }
      const { parent_variant_id: parentId, forked_from_release_id: baseId } = decision;
      if (parentId && this.#variant(parentId)?.family_id !== family.family_id) {
        throw notFound('parent variant');
      }
      if (baseId && this.#release(baseId)?.variant_id !== parentId) throw notFound('base release');
    }
    if (context.dna_id !== family.dna_id) {
      throw new ApiError(400, 'E_LINEAGE_MISMATCH', 'This app does not belong to that family.');
    }
  }

  #commit(
    release_id: string,
    request: ReleaseRequest,
    manifest: KivoManifestV2,
    author_id: string,
  ) {
    const { decision, version, changelog, artifact_sha256, artifact_size, manifest_app_id } =
      request;
    const { dna_id, dna_variant_id, preview_image_data_url, ...details } = request.publish_context;
    const family_id = 'family_id' in decision ? decision.family_id : decision.proposed_family_id;
    const variant_id =
      'variant_id' in decision ? decision.variant_id : decision.proposed_variant_id;
    const created_at = new Date().toISOString();

    if (decision.kind === 'create_family') {
      this.#db.insert('families', {
        family_id,
        dna_id: dna_id || family_id,
        created_by: author_id,
        root_variant_id: variant_id,
        details: JSON.stringify({ title: manifest_app_id }),
        is_listed: 1,
      });
    }
    if (decision.kind !== 'create_release') {
      const fork = decision.kind === 'create_variant' ? decision : undefined;
      this.#db.insert('variants', {
        ...{ variant_id, family_id, author_id, created_at },
        dna_variant_id: dna_variant_id ?? null,
        parent_variant_id: fork?.parent_variant_id ?? null,
        forked_from_release_id: fork?.forked_from_release_id ?? null,
      });
    }
    this.#db.insert('releases', {
      ...{ release_id, variant_id, version, created_at, changelog, manifest_app_id },
      ...{ artifact_sha256, artifact_size },
      // From the package, not from what its publisher says about it.
      capabilities: JSON.stringify(manifest.capabilities ?? []),
    });
    if (preview_image_data_url) {
      this.#db.insert('images', { release_id, ...readDataUrl(preview_image_data_url) });
    }
    const setCurrent = 'UPDATE variants SET current_release_id = ? WHERE variant_id = ?';
    this.#db.run(setCurrent, release_id, variant_id);
    // Only the family's creator sets how it is shown, and lists it again by publishing.
    const shown = { ...details, title: details.title || undefined, ...translationsIn(manifest) };
    this.#db.run(
      `UPDATE families SET details = json_patch(details, ?), is_listed = 1
       WHERE family_id = ? AND created_by = ?`,
      ...[JSON.stringify(shown), family_id, author_id],
    );
    this.#db.run('DELETE FROM drafts WHERE release_id = ?', release_id);
  }

  #family(column: 'family_id' | 'dna_id', value: string | null = null) {
    return this.#db.get<Family>(`SELECT * FROM families WHERE ${column} = ?`, value);
  }

  #variant(variantId: string) {
    return this.#db.get<Variant>('SELECT * FROM variants WHERE variant_id = ?', variantId);
  }

  /** Several publishers may have published one line of development; the caller's own comes first. */
  #variantOfLineage(family: Family, dnaVariantId: string | null | undefined, publisherId: string) {
    return this.#db.get<Variant>(
      `SELECT * FROM variants WHERE family_id = ? AND dna_variant_id = ?
       ORDER BY author_id = ? DESC, rowid`,
      ...[family.family_id, dnaVariantId ?? null, publisherId],
    );
  }

  #release(releaseId: string | null = null) {
    return this.#db.get<Release>('SELECT * FROM releases WHERE release_id = ?', releaseId);
  }
}

/** A `null` removes what an earlier release had. */
function translationsIn(manifest: KivoManifestV2) {
  const { name, localized_name, description, localized_description }: Record<string, unknown> = {
    ...manifest,
  };
  const translate = (text: unknown, translations: unknown, maxLength: number) => {
    const texts = withTranslations(text, translations);
    if (typeof texts !== 'object') return null;
    const textIn = (locale: 'en' | 'zh-CN') =>
      resolveLocalizedString(texts, locale).slice(0, maxLength);
    return { en: textIn('en'), 'zh-CN': textIn('zh-CN') };
  };
  return {
    localized_title: translate(name, localized_name, MAX_TITLE_LENGTH),
    localized_description: translate(description, localized_description, MAX_DESCRIPTION_LENGTH),
  };
}

/** Desktops install over an app of the same lineage, so a package must not claim another family's. */
function checkManifest(manifest: KivoManifestV2, request: ReleaseRequest): void {
  const mismatch = (what: string) =>
    new ApiError(422, 'E_BAD_PACKAGE', `The package has another ${what} than the release.`);
  if (manifest.version !== request.version) throw mismatch('version');
  const { dna_id } = lineageOf({ ...manifest });
  if (dna_id && dna_id !== request.publish_context.dna_id) throw mismatch('lineage');
}

const stale = () =>
  new ApiError(
    409,
    'E_OPTIMISTIC_LOCK_FAILED',
    'Another release of this app was published meanwhile. Try again.',
  );
