import { Button } from '@kivostrell/ui';
import { useState } from 'react';
import type { AppBranchState } from '../../../contracts/ipc/branch.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isAgentWorkingOn, useIsAgentWorkingOn } from '../../store/agent-work.ts';
import { APP_CONTENT_UPDATED_EVENT, dispatchAppEvent } from '../../store/apps/app-events.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import type { Translate } from '../../texts/catalog.ts';
import { AppBranchConfirmModal } from './AppBranchConfirmModal.tsx';
import { performOnBranch } from './branch-operations.ts';
import { useWaitingChange } from './use-waiting-change.ts';

/** Says that the app's last change waits, and merges it. Renders nothing once that is no longer so. */
export function MergeWaitingChange({ appId }: { appId: string }) {
  const t = useT();
  const copies = useWaitingChange(appId);
  const isAgentWorking = useIsAgentWorkingOn(appId);
  const [step, setStep] = useState<'asking' | 'merging'>();
  const [failure, setFailure] = useState<string>();
  const merge = async () => {
    setStep('merging');
    try {
      // It may have begun while the question was open.
      if (isAgentWorkingOn(appId)) throw new Error(t('branch.agentBusy'));
      await performOnBranch('merge', appId);
      await useAppStore.getState().refreshAppFromDisk(appId);
      dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op: 'merge' });
    } catch (error) {
      setFailure(t('branch.mergeFailed', { reason: messageOf(error) }));
    }
    setStep(undefined);
  };
  if (!copies) return null;
  return (
    <div className="flex items-center gap-3 text-xs">
      <p role="status" className="grow">
        {failure ?? t('branch.changeIsApart')}
      </p>
      <Button
        size="sm"
        tone="primary"
        disabled={isAgentWorking}
        title={isAgentWorking ? t('branch.agentBusy') : undefined}
        onClick={() => setStep('asking')}
      >
        {t('branch.merge')}
      </Button>
      {step && (
        <AppBranchConfirmModal
          title={t('branch.mergeTitle')}
          {...describeMerge(t, copies)}
          confirmLabel={t('branch.merge')}
          busy={step === 'merging'}
          busyMessage={t('branch.mergeBusy')}
          onConfirm={merge}
          onCancel={() => setStep(undefined)}
        />
      )}
    </div>
  );
}

export function describeMerge(t: Translate, copies: AppBranchState | undefined) {
  const version = copies?.mergeReplacesVersion;
  if (copies?.mergeReplacesWork) {
    return { message: t('branch.mergeReplacesWork'), destructiveAction: true };
  }
  return version
    ? { message: t('branch.mergeReplacesVersion', { version }), destructiveAction: true }
    : { message: t('branch.mergeMessage') };
}
