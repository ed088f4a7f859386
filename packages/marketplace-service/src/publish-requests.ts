import semver from 'semver';
import { z } from 'zod';
import { AGENT_CATEGORY_SET, APP_CATEGORY_SET } from '../../../contracts/marketplace/categories.ts';
import { MAX_ARTIFACT_BYTES } from '../../../contracts/marketplace/records.ts';

/** Ids appear in URLs and in folder names on desktops. */
export const ID_RE = /^\w[\w.-]{0,127}$/;

export const MAX_TITLE_LENGTH = 120;
export const MAX_DESCRIPTION_LENGTH = 4000;

const id = z.string().regex(ID_RE);
const lineageId = z.string().max(128).nullish();
/** A detail that is unusable is dropped: it should not cost the release. */
const detail = (schema: z.ZodString) => schema.optional().catch(undefined);
const cutTo = (length: number) => z.string().transform((text) => text.slice(0, length));
export const digest = z.string().regex(/^[0-9a-f]{64}$/);

export const decisionRequest = z.object({
  dna_id: lineageId.default(null),
  dna_variant_id: lineageId.default(null),
  forked_from: z.object({ family_id: id, variant_id: id, release_id: id.optional() }).optional(),
  manifest_app_id: z.string(),
  proposed_version: z.string(),
  proposed_artifact_sha256: digest,
});

export const releaseRequest = z.object({
  decision: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('create_family'), proposed_family_id: id, proposed_variant_id: id }),
    z.object({
      kind: z.literal('create_variant'),
      family_id: id,
      proposed_variant_id: id,
      parent_variant_id: id.nullish(),
      forked_from_release_id: id.nullish(),
    }),
    z.object({ kind: z.literal('create_release'), family_id: id, variant_id: id }),
  ]),
  expected_previous_release_id: id.nullish(),
  version: z.string().refine((text) => semver.valid(text), 'must look like 1.2.3'),
  manifest_app_id: z.string().min(1).max(200),
  artifact_sha256: digest,
  artifact_size: z.int().min(1).max(MAX_ARTIFACT_BYTES),
  changelog: cutTo(20_000).default(''),
  publish_context: z
    .object({
      dna_id: lineageId,
      dna_variant_id: lineageId,
      title: cutTo(MAX_TITLE_LENGTH).optional(),
      description: cutTo(MAX_DESCRIPTION_LENGTH).optional(),
      icon_svg: detail(z.string().max(65_536)),
      icon_color: detail(z.string().regex(/^#[0-9a-f]{3,8}$/i)),
      entry_kind: z.enum(['app', 'agent']).optional(),
      category_slug: detail(
        z.string().refine((slug) => APP_CATEGORY_SET.has(slug) || AGENT_CATEGORY_SET.has(slug)),
      ),
      preview_image_data_url: detail(z.string().regex(/^data:image\/(png|jpeg|webp);base64,/)),
    })
    .default({}),
});

export type ReleaseRequest = z.infer<typeof releaseRequest>;
