// The two steps of publishing from the editor: a preview image to confirm, then the release.
import { desktopAPI } from '../../../desktop-api.ts';
import { askMarketplace, isTokenError, recordPublish } from '../../../store/marketplace-store.ts';
import { t } from '../../../store/translate.ts';
import type { PlainTextKey } from '../../../texts/catalog.ts';
import type { BranchSession } from '../../branch/branch-session.ts';
import type { AppFamily } from './branch-choices.ts';

export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const MAX_IMAGE_BYTES = 10 * 1024 * 1024;

export interface PublishPreview {
  image: string | null;
}

export function findImageProblem(file: Pick<File, 'type' | 'size'>): PlainTextKey | undefined {
  if (!IMAGE_TYPES.includes(file.type)) return 'marketEditor.imageType';
  return file.size > MAX_IMAGE_BYTES ? 'marketEditor.imageSize' : undefined;
}

/** Undefined when it has failed; the session's notice then says why. */
export async function preparePublish(appId: string, session: BranchSession) {
  let preview: PublishPreview | undefined;
  const capture = async () => {
    session.notify(t('marketEditor.preparing'));
    const copies = await desktopAPI()?.appBranch?.getMode?.(appId);
    if (copies?.hasMain === false) return session.notify(t('marketEditor.noMain'), true);
    const reply = await desktopAPI()?.marketplacePreparePublishPreview?.({ appId });
    if (!reply) return session.notify(t('marketEditor.publishUnavailable'), true);
    if (!reply.ok) throw new Error(reply.error || 'preview failed');
    preview = { image: reply.preview_image_data_url || null };
    session.notify(undefined);
  };
  await session.runExclusively(capture, (reason) => t('marketEditor.publishFailed', { reason }));
  return preview;
}

/** The error of a failure is a text for the user; it is empty if they have cancelled. */
export async function publishToMarketplace(
  appId: string,
  lineage: AppFamily['lineage'],
  image: string | null,
) {
  const reply = await askMarketplace((api) =>
    api.marketplacePublishApp?.({
      appId,
      // The main process derives the next version.
      version: '',
      changelog: '',
      family_id: lineage?.familyId,
      variant_id: lineage?.variantId,
      preview_image_data_url: image,
      skip_preview_confirm: true,
    }),
  );
  if (reply.ok) {
    await recordPublish({ ...reply, appId });
    return reply;
  }
  if (reply.error === 'cancelled') return { ...reply, error: '', isSignedOut: false };
  const isSignedOut = isTokenError(reply.error);
  const reason = isSignedOut ? t('marketEditor.signInFirst') : reply.error;
  return {
    ...reply,
    isSignedOut,
    error: t('marketEditor.publishFailed', { reason: reason || 'unknown error' }),
  };
}
