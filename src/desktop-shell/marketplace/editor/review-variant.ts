import { desktopAPI } from '../../../desktop-api.ts';
import { APP_CONTENT_UPDATED_EVENT, dispatchAppEvent } from '../../../store/apps/app-events.ts';
import type { FamilyDetail } from '../../../store/marketplace-store.ts';
import { t } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import type { BranchSession } from '../../branch/branch-session.ts';
import { setUnderReview } from '../../branch/reviewed-apps.ts';
import { nameOf } from '../native/family/family-facts.ts';
import { currentReleaseForVariant } from './branch-choices.ts';

/** Shows a variant's current release in the app's view, in place of the user's own branch. */
export async function reviewVariant(
  appId: string,
  session: BranchSession,
  detail: FamilyDetail,
  variantId: string,
) {
  const variant = detail.variants.find((one) => one.variant_id === variantId);
  const release = variant && currentReleaseForVariant(detail, variant);
  if (!variant || !release) return session.notify(t('marketEditor.noRelease'));
  const { release_id: releaseId, artifact_sha256, version, manifest_app_id } = release;

  const load = async () => {
    setUnderReview(appId, true);
    const prepared = await desktopAPI()?.marketplacePrepareBranchReview?.({
      app_id: appId,
      family_id: detail.family.family_id,
      variant_id: variantId,
      release_id: releaseId,
      base_release_id: variant.forked_from_release_id,
      artifact_sha256,
      version,
      manifest_app_id,
    });
    if (!prepared) throw new Error(t('marketEditor.reviewUnavailable'));
    if (!prepared.ok) throw new Error(prepared.error || t('marketEditor.reviewRefused'));
    await showPage(appId, prepared.preview_html, prepared.preview_manifest ?? undefined);
    // The user may have closed the editor during the download.
    if (useUIStore.getState().editingAppId !== appId) return session.leaveReview('main');
    const { incoming_dir: incomingDir, branch_dir: branchDir, main_dir: mainDir } = prepared;
    session.setReview({
      variantId,
      releaseId,
      label: nameOf(variant),
      incomingDir,
      branchDir,
      mainDir,
    });
    const op = 'marketplace-branch-review';
    dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op, variantId, releaseId });
  };
  await session.runExclusively(
    async () => {
      session.notify(t('marketEditor.loadingCandidate'));
      try {
        await load();
      } catch (error) {
        await session.leaveReview();
        throw error;
      }
      session.notify(undefined);
    },
    (reason) => t('marketEditor.reviewFailed', { reason }),
  );
}

async function showPage(appId: string, html: string, manifest: object | undefined): Promise<void> {
  const { locale } = useUIStore.getState();
  const options = { revealDuringLoad: true };
  const reply = await desktopAPI()?.appViewLoad?.(
    appId,
    html,
    undefined,
    manifest,
    locale,
    undefined,
    options,
  );
  if (!reply?.ok) throw new Error(reply?.error || t('marketEditor.previewFailed'));
}
