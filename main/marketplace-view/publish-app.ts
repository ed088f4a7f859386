// Publishes an app in one request, for the marketplace page and for the app editor.
import { ensureVersionGreater } from '../../contracts/marketplace/next-version.ts';
import {
  buildDecisionRequest,
  buildReleaseRequest,
} from '../../contracts/marketplace/publish-requests.ts';
import { targetOfDecision } from '../../contracts/marketplace/records.ts';
import type { PublishAppRequest } from '../../contracts/marketplace/web-bridge.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { classifyMarketplaceEntry } from '../marketplace/classify-entry.ts';
import { loadConfig } from '../marketplace/config.ts';
import { hasManifest, resolveAppDirForOutbound } from '../marketplace/outbound.ts';
import { findPreparedBytes, preparePackage } from '../marketplace/prepare-package.ts';
import {
  createRelease,
  decidePublish,
  type Publisher,
  requirePublisher,
} from '../marketplace/publish.ts';
import { fetchLatestMarketplaceVariantVersion } from '../marketplace/release-versions.ts';
import { findMarketplaceSource } from '../marketplace/subscriptions.ts';
import { describeApp, readPublishedManifest } from './local-apps.ts';
import {
  confirmMarketplacePreviewImage,
  type PreviewImagePayload,
  previewImageToDataUrl,
} from './preview-image.ts';
import { captureMarketplacePreviewImage } from './preview-window.ts';

/** By their folders. A second publish of one of these would make a second release. */
const appsBeingPublished = new Set<string>();

export async function preparePublishPreview(request: { appId: string }) {
  const image = await capturePreview(request?.appId);
  return { ok: true, preview_image_data_url: previewImageToDataUrl(image) } as const;
}

export async function publishApp(request: PublishAppRequest, locale: Locale) {
  const folder = resolveAppDirForOutbound(request?.appId);
  if (appsBeingPublished.has(folder)) throw new Error('this app is already being published');
  appsBeingPublished.add(folder);
  try {
    return await publish(request, folder, locale);
  } finally {
    appsBeingPublished.delete(folder);
  }
}

async function publish(request: PublishAppRequest, folder: string, locale: Locale) {
  const { appId } = request;
  const publisher = requirePublisher(request.authToken);
  const config = loadConfig();
  const app = await describeApp(appId, locale);
  const image = request.skip_preview_confirm
    ? request.preview_image_data_url
    : await askForPreview(appId, locale);

  const variantId = hasRequestedVariant(request)
    ? request.variant_id
    : findMarketplaceSource(appId)?.variant_id;
  const latest = await fetchLatestMarketplaceVariantVersion(config, publisher.authToken, variantId);
  const proposed = ensureVersionGreater(request.version?.trim() || app.version, latest);
  const { packed, bytes, decision } = await packAndDecide(appId, proposed, publisher);

  const { sha256, version } = packed;
  const manifest = readPublishedManifest(appId);
  const releaseRequest = buildReleaseRequest(appId, packed, decision, {
    changelog: request.changelog ?? '',
    capabilities: manifest.capabilities ?? [],
    context: {
      ...withoutEmpty({
        title: app.name,
        description: app.description,
        icon_svg: app.icon_svg,
        icon_color: app.icon_color,
        author_display_name: config.user_display_name,
        author_username: config.username,
        author_email: config.email,
        author_phone_masked: config.phone_masked,
        preview_image_data_url: image,
      }),
      ...(await classifyMarketplaceEntry(folder, manifest)),
    },
  });
  const payload = { request: releaseRequest, artifact_bytes: bytes };
  const created = await createRelease(payload, publisher);
  if (!created.ok) return created;
  const { release_id } = created.release;
  return { ok: true, version, sha256, ...targetOfDecision(decision), release_id } as const;
}

/** The decision may name a variant that we did not know of, and whose latest version is not lower. */
async function packAndDecide(appId: string, version: string, publisher: Publisher) {
  const attempt = async (proposed: string) => {
    const packed = await preparePackage(appId, { version: proposed });
    // Taken at once: the next app that is packed replaces them.
    const bytes = findPreparedBytes(packed.sha256);
    const { decision } = await decidePublish(buildDecisionRequest(appId, packed), publisher);
    return { packed, bytes, decision };
  };
  const first = await attempt(version);
  if (first.decision.kind !== 'create_release') return first;
  const raised = ensureVersionGreater(version, first.decision.previous_version);
  return raised === version ? first : attempt(raised);
}

async function askForPreview(appId: string, locale: Locale): Promise<string | null> {
  const { dialogs } = getDesktop();
  const context = { dialogs, window: getMainWindow(), locale, appName: nameOfApp(appId, locale) };
  const image = await confirmMarketplacePreviewImage(context, await capturePreview(appId));
  if (image === 'cancelled') throw new Error(image);
  return previewImageToDataUrl(image);
}

async function capturePreview(appId: string): Promise<PreviewImagePayload | undefined> {
  const folder = resolveAppDirForOutbound(appId);
  if (!hasManifest(folder)) throw new Error('manifest.json not found');
  const buffer = await captureMarketplacePreviewImage(sanitizeAppId(appId), folder);
  return buffer && { buffer, mime: 'image/png', source: 'auto' };
}

const hasRequestedVariant = ({ family_id, variant_id }: PublishAppRequest) =>
  Boolean(family_id?.trim() && variant_id?.trim());

const withoutEmpty = (fields: Record<string, string | null | undefined>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
