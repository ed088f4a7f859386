import { Button, cx } from '@kivostrell/ui';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useIsAgentWorkingOn } from '../../store/agent-work.ts';
import { queueSdkAuthoringFollowup } from '../../store/authoring/create-session.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { AppBranchConfirmModal } from './AppBranchConfirmModal.tsx';
import { AppBranchTabBar, type AppBranchTabBarProps } from './AppBranchTabBar.tsx';
import type { BranchOperation, BranchSession } from './branch-session.ts';
import { describeMerge } from './MergeWaitingChange.tsx';

interface BranchControlsProps
  extends Pick<
    AppBranchTabBarProps,
    | 'hasUnpublishedChanges'
    | 'onPublishClick'
    | 'branchChoices'
    | 'selectedBranchChoiceId'
    | 'onSelectBranchChoice'
  > {
  appId: string;
  session: BranchSession;
}

/** The tab bar with its confirmations, and a line for the outcome of the last operation. */
export function BranchControls({ appId, session, ...marketplace }: BranchControlsProps) {
  const t = useT();
  const root = useRef<HTMLDivElement>(null);
  const { copies, isBusy, isAuthoring, review, notice } = useStore(session.state);
  const [operation, setOperation] = useState<BranchOperation>();
  const isAgentWorking = useIsAgentWorkingOn(appId);
  useEffect(() => {
    if (!isAgentWorking) return;
    return () => void session.refresh();
  }, [session, isAgentWorking]);

  return (
    <div ref={root} className="shrink-0 bg-panel">
      <AppBranchTabBar
        {...marketplace}
        mode={copies?.mode ?? 'branch'}
        hasMain={copies?.hasMain ?? true}
        hasBranchChanges={copies?.hasBranchChanges ?? false}
        busy={isBusy || !copies}
        actionsBusy={isBusy || isAgentWorking || isAuthoring}
        busyReason={isAgentWorking || isAuthoring ? t('branch.agentBusy') : undefined}
        incomingBranchActions={review !== undefined}
        onIgnoreIncomingBranch={() => setOperation('ignore')}
        onAiMergeIncomingBranch={() => queueSdkAuthoringFollowup(appId, t('branch.aiMergeRequest'))}
        onSwitchMode={(mode) => void session.switchTo(mode)}
        onDiscardClick={() => setOperation('discard')}
        onMergeClick={() => setOperation('merge')}
      />
      {/* An open dialog hides all but `aria-live` from screen readers, and this is written as it closes. */}
      <div role="status" aria-live="polite">
        {notice && (
          <div
            className={cx(
              'flex items-center gap-3 border-b border-line px-4 py-1.5 text-xs wrap-anywhere',
              notice.isError ? 'text-danger-text' : 'text-muted',
            )}
          >
            {notice.text}
            {/* The stable copy cannot be used while the editor is open. */}
            {!notice.isError && copies?.mode === 'main' && (
              <Button size="sm" onClick={() => closeEditor(appId)}>
                {t('branch.closeEditor')}
              </Button>
            )}
          </div>
        )}
      </div>
      {operation && (
        <AppBranchConfirmModal
          title={t(`branch.${operation}Title`)}
          {...(operation === 'merge'
            ? describeMerge(t, copies)
            : {
                message: t(`branch.${operation}Message`),
                destructiveAction: operation === 'discard',
              })}
          confirmLabel={t(`branch.${operation}`)}
          busy={isBusy}
          busyMessage={t(`branch.${operation}Busy`)}
          returnsToMain={operation !== 'ignore'}
          // After a merge or a discard, the button that opened the dialog is gone or disabled.
          finalFocus={() =>
            root.current?.querySelector<HTMLElement>(`[data-operation=${operation}]:enabled`) ??
            root.current?.querySelector<HTMLElement>('[aria-selected=true]')
          }
          onConfirm={() => session.perform(operation).then(() => setOperation(undefined))}
          onCancel={() => setOperation(undefined)}
        />
      )}
    </div>
  );
}

/** The button that was pressed goes with the editor, so the one that opens it again takes the focus. */
function closeEditor(appId: string): void {
  document.querySelector<HTMLElement>(`[data-edits="${CSS.escape(appId)}"]`)?.focus();
  useUIStore.getState().setEditingAppId(null);
}
