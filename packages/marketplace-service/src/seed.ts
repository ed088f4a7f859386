// Publishes the apps in a folder under an account that nobody can sign in to.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import semver from 'semver';
import { resolveLocalizedString } from '../../../contracts/locales.ts';
import { readAppV2Manifest } from '../../../contracts/package/app-dir-reader.ts';
import { lineageOf } from '../../../contracts/package/lineage.ts';
import { hexDigest } from '../../../contracts/package/zip/digest.ts';
import { packAppDir } from '../../../contracts/package/zip/pack.ts';
import type { Marketplace } from './marketplace-routes.ts';
import { releaseRequest } from './publish-requests.ts';

/** An app that is listed already is published again only if its version is higher. */
export async function seedApps(market: Marketplace, folder: string): Promise<void> {
  const account = market.accounts.getSeedAccount();
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await seedApp(market, join(folder, entry.name), account.publisher_id);
  }
}

async function seedApp(
  { artifacts, publishing }: Marketplace,
  folder: string,
  publisherId: string,
) {
  const manifest = readAppV2Manifest(folder);
  if (!manifest) return;
  const { id: manifest_app_id, version } = manifest;
  const { dna_id, variant_id: dna_variant_id } = lineageOf({ ...manifest });
  if (!dna_id || !dna_variant_id) throw new Error(`Cannot seed ${folder}: it has no lineage ids`);
  const bytes = await packAppDir(folder);
  const sha256 = await hexDigest(bytes);
  const proposal = { proposed_version: version, proposed_artifact_sha256: sha256 };
  const decision = publishing.decide(
    { dna_id, dna_variant_id, manifest_app_id, ...proposal },
    publisherId,
  );
  const previous = decision.kind === 'create_release' ? decision : undefined;
  if (previous?.previous_version && !semver.gt(version, previous.previous_version)) return;

  const request = releaseRequest.parse({
    decision,
    expected_previous_release_id: previous?.previous_release_id,
    version,
    manifest_app_id,
    artifact_sha256: sha256,
    artifact_size: bytes.length,
    publish_context: {
      dna_id,
      dna_variant_id,
      title: resolveLocalizedString(manifest.name, 'en'),
      description: resolveLocalizedString(manifest.description, 'en'),
      icon_svg: manifest.icon?.svg && (await readFile(join(folder, manifest.icon.svg), 'utf8')),
      icon_color: 'color' in manifest ? manifest.color : undefined,
      entry_kind: 'app',
    },
  });
  const { release_id } = publishing.createDraft(request, publisherId);
  await artifacts.store(sha256, bytes);
  publishing.confirm(release_id, sha256, publisherId);
}
