import { basename, dirname } from 'node:path';
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import type { Accounts } from './accounts.ts';
import type { Artifacts } from './artifacts.ts';
import type { Catalog } from './catalog.ts';
import { ApiError, notFound, readBody } from './errors.ts';
import { serveFile } from './files.ts';
import { reencodeImage } from './images.ts';
import { servePreviewFile } from './preview.ts';
import { decisionRequest, digest, releaseRequest } from './publish-requests.ts';
import type { Publishing } from './publishing.ts';

export interface Marketplace {
  accounts: Accounts;
  artifacts: Artifacts;
  catalog: Catalog;
  publishing: Publishing;
}

export function catalogRoutes({ artifacts, catalog }: Marketplace): Hono {
  const routes = new Hono();

  routes.get('/families', (c) => c.json({ ok: true, items: catalog.listFamilies() }));

  routes.get('/families/:id', (c) => {
    const family = catalog.getFamily(c.req.param('id'));
    return c.json({ ok: true, family, variants: catalog.listVariants(family.family_id) });
  });

  routes.get('/variants/:id/releases', (c) => {
    const variant = catalog.getVariant(c.req.param('id'));
    return c.json({ ok: true, variant, releases: catalog.listReleases(variant.variant_id) });
  });

  routes.get('/variants/:id/latest', (c) => {
    const { current_release_id } = catalog.getVariant(c.req.param('id'));
    return c.json({
      ok: true,
      latest_release: catalog.getRelease(current_release_id ?? ''),
      has_update: current_release_id !== c.req.query('installed_release_id'),
    });
  });

  routes.get('/releases/:id', (c) =>
    c.json({ ok: true, release: catalog.getRelease(c.req.param('id')) }),
  );

  routes.get('/releases/:id/image', (c) => {
    const { bytes, content_type } = catalog.getImage(c.req.param('id'));
    return c.body(bytes, 200, { 'content-type': content_type });
  });

  const previewOf = (releaseId: string) => {
    const { artifact_sha256 } = catalog.getRelease(releaseId);
    const entry = artifacts.readManifest(artifact_sha256)?.entry ?? 'index.html';
    return { folder: artifacts.filesDir(artifact_sha256), entry };
  };
  // The page needs an address below the release's, so that its relative links resolve.
  routes.get('/releases/:id/preview', (c) =>
    c.redirect(`preview/${encodeURI(previewOf(c.req.param('id')).entry)}`),
  );
  routes.get('/releases/:id/preview/:path{.+}', (c) => {
    const { folder, entry } = previewOf(c.req.param('id'));
    return servePreviewFile(folder, entry, c.req.param('path'));
  });

  routes.get('/artifacts/:sha256', (c) => {
    const sha256 = c.req.param('sha256').toLowerCase();
    if (!catalog.hasArtifact(sha256)) throw notFound('package');
    const path = artifacts.packagePath(sha256);
    return serveFile(dirname(path), basename(path));
  });

  return routes;
}

export function publisherRoutes(market: Marketplace, publicUrl: string | undefined): Hono {
  const { accounts, artifacts, catalog, publishing } = market;
  const routes = new Hono();
  const publisherOf = (c: Context) =>
    accounts.authenticate(c.req.header('authorization')).publisher_id;

  routes.get('/publisher/releases', (c) =>
    c.json({ ok: true, releases: catalog.listOwnReleases(publisherOf(c)) }),
  );

  routes.get('/publisher/families/:id', (c) =>
    c.json({ ok: true, family: catalog.getFamily(c.req.param('id'), publisherOf(c)) }),
  );

  routes.delete('/families/:id', (c) => {
    catalog.delist(c.req.param('id'), publisherOf(c));
    return c.json({ ok: true });
  });

  routes.post('/artifact-pins', async (c) => {
    publisherOf(c);
    const body = await readBody(c, z.object({ release_ids: z.array(z.string()).max(10) }));
    for (const releaseId of body.release_ids) catalog.pin(releaseId);
    return c.json({ ok: true });
  });

  routes.post('/publish/decision', async (c) => {
    const publisherId = publisherOf(c);
    const decision = publishing.decide(await readBody(c, decisionRequest), publisherId);
    return c.json({ ok: true, decision });
  });

  routes.post('/releases', async (c) => {
    const publisherId = publisherOf(c);
    const request = await readBody(c, releaseRequest);
    const { publish_context: context } = request;
    // Before the draft is stored, so that the original never reaches the disk.
    context.preview_image_data_url &&= await reencodeImage(context.preview_image_data_url);
    const { release_id, upload_key } = publishing.createDraft(request, publisherId);
    const { version, artifact_sha256, manifest_app_id } = request;
    const base = publicUrl ?? new URL(c.req.url).origin;
    const created_at = new Date().toISOString();
    return c.json({
      ok: true,
      release: { release_id, version, artifact_sha256, manifest_app_id, created_at },
      artifact_upload_url: `${base}/api/marketplace/artifacts/${artifact_sha256}?key=${upload_key}`,
    });
  });

  routes.put('/artifacts/:sha256', async (c) => {
    const [sha256, key] = [c.req.param('sha256'), c.req.query('key')];
    const size = key
      ? publishing.authorizeUpload(sha256, 'upload_key', key)
      : publishing.authorizeUpload(sha256, 'publisher_id', publisherOf(c));
    await artifacts.store(sha256, await readExactly(c.req.raw, size));
    return c.json({ ok: true });
  });

  routes.patch('/releases/:id/uploaded', async (c) => {
    const publisherId = publisherOf(c);
    const { sha256 } = await readBody(c, z.object({ sha256: digest }));
    publishing.confirm(c.req.param('id'), sha256, publisherId);
    return c.json({ ok: true });
  });

  return routes;
}

async function readExactly(request: Request, size: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let received = 0;
  for await (const chunk of request.body ?? []) {
    received += chunk.length;
    if (received > size) break;
    chunks.push(chunk);
  }
  if (received === size) return Buffer.concat(chunks);
  throw new ApiError(400, 'E_SIZE_MISMATCH', 'The package does not have the announced size.');
}
