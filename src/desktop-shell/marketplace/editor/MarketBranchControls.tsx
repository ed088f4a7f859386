import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import {
  askMarketplace,
  refreshConfig,
  useMarketplaceStore,
} from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { BranchControls } from '../../branch/BranchControls.tsx';
import type { BranchSession } from '../../branch/branch-session.ts';
import { appBranchChoices, CURRENT_BRANCH_CHOICE_ID } from './branch-choices.ts';
import { PublishDialog } from './PublishDialog.tsx';
import { type PublishPreview, preparePublish, publishToMarketplace } from './publish-main-copy.ts';
import { reviewVariant } from './review-variant.ts';
import { SignInDialog } from './SignInDialog.tsx';
import { useAppFamily } from './use-app-family.ts';

/** The editor's branch controls, with Publish and with the other variants of the app's family. */
export function MarketBranchControls({
  appId,
  session,
}: {
  appId: string;
  session: BranchSession;
}) {
  const t = useT();
  const { copies, review, ignoredKeys, isAuthoring } = useStore(session.state);
  const { readLineage, ...family } = useAppFamily(appId);
  const [preview, setPreview] = useState<PublishPreview>();
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  const [asksToSignIn, setAsksToSignIn] = useState(false);
  const [hasUnpublishedChanges, setHasUnpublishedChanges] = useState(true);
  // `copies` is replaced after every switch, merge and run.
  useEffect(() => {
    if (copies?.mode !== 'main') return;
    void askMarketplace((api) => api.marketplaceHasUnpublishedChanges?.(appId)).then((reply) =>
      setHasUnpublishedChanges(!('changed' in reply) || reply.changed),
    );
  }, [appId, copies]);

  function select(id: string) {
    if (id === CURRENT_BRANCH_CHOICE_ID) return void session.switchTo('branch');
    // A run that delivers during a review counts as its merge, so none may begin under a run.
    if (isAuthoring) return session.notify(t('branch.agentBusy'));
    if (family.detail) void reviewVariant(appId, session, family.detail, id);
  }

  async function openDialog() {
    await refreshConfig();
    const isSignedIn = useMarketplaceStore.getState().config?.authenticated;
    setAsksToSignIn(!isSignedIn);
    if (!isSignedIn) return;
    // The previous one may still be publishing.
    if (!preview) setPreview(await preparePublish(appId, session));
    setIsDialogOpen(true);
  }

  async function publish(image: string | null) {
    const reply = await publishToMarketplace(appId, family.lineage, image);
    if (!reply.ok) {
      // The dialog may be hidden.
      session.notify(reply.error || undefined, true);
      setAsksToSignIn(reply.isSignedOut);
      return reply.error;
    }
    setHasUnpublishedChanges(false);
    setPreview(undefined);
    session.notify(t('marketEditor.published'));
    void readLineage();
    return undefined;
  }

  return (
    <>
      <BranchControls
        appId={appId}
        session={session}
        branchChoices={appBranchChoices(family, ignoredKeys, t)}
        selectedBranchChoiceId={review?.variantId ?? CURRENT_BRANCH_CHOICE_ID}
        onSelectBranchChoice={select}
        hasUnpublishedChanges={hasUnpublishedChanges}
        onPublishClick={openDialog}
      />
      {preview && (
        <PublishDialog
          appId={appId}
          preview={preview}
          open={isDialogOpen}
          onPublish={publish}
          onCancel={() => setPreview(undefined)}
          onHide={() => setIsDialogOpen(false)}
        />
      )}
      {asksToSignIn && (
        <SignInDialog onSignedIn={openDialog} onClose={() => setAsksToSignIn(false)} />
      )}
    </>
  );
}
