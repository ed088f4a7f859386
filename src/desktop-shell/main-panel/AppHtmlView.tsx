import { lazy, memo, Suspense, useEffect, useEffectEvent, useState } from 'react';
import { useStore } from 'zustand';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { AgentButton } from '../app-agent/AgentButton.tsx';
import { useAgentPanel } from '../app-agent/use-agent-panel.ts';
import { WcvAppView } from '../app-surface/WcvAppView.tsx';
import { AppEditChat } from '../authoring/AppEditChat.tsx';
import { focusChat } from '../authoring/focus-chat.ts';
import { BranchSession } from '../branch/branch-session.ts';
import { MainAppReadOnlyOverlay } from '../branch/MainAppReadOnlyOverlay.tsx';
import { WaitingChangeButton } from '../branch/WaitingChangeButton.tsx';
import { ElementPicker } from '../element-edit/ElementPicker.tsx';
import { useSharing } from '../share/use-sharing.tsx';
import { AppToolbar, EditButton, PickElementButton } from './AppToolbar.tsx';
import { requestAppChange } from './request-app-change.ts';
import { WorkspaceProgressOverlay } from './WorkspaceProgressOverlay.tsx';

const MarketBranchControls = lazy(async () => ({
  default: (await import('../marketplace/editor/MarketBranchControls.tsx')).MarketBranchControls,
}));
const AppAgentPanel = lazy(async () => ({
  default: (await import('../app-agent/AppAgentPanel.tsx')).AppAgentPanel,
}));

interface AppHtmlViewProps {
  app: KivoAppEntry;
  isVisible: boolean;
  isClosed: boolean;
  onClose(appId: string): void;
  /** The app is closed, and its edit chat owes the user nothing any more. */
  onUnneeded(appId: string): void;
}

/**
 * One opened app: its toolbar, its editor and its view. After a long day there are dozens, which
 * must not all render whenever the user goes to another app.
 */
export const AppHtmlView = memo(function AppHtmlView(props: AppHtmlViewProps) {
  const { app, isVisible, isClosed, onClose } = props;
  const appId = appIdOf(app);
  const t = useT();
  const editor = useEditor(appId);
  const agent = useAgentPanel(app.package.manifest, editor.state === 'shown');
  const toggleEditor = () => {
    editor.toggle();
    if (editor.state !== 'shown') focusChat(appId);
  };
  const isOnMain = useStore(editor.branch.state, ({ copies }) => copies?.mode === 'main');
  const isAuthoring = useStore(editor.branch.state, (state) => state.isAuthoring);
  const remove = useEffectEvent(props.onUnneeded);
  useEffect(() => {
    if (isClosed && !isAuthoring) remove(appId);
  }, [isClosed, isAuthoring, appId]);
  const canPick = isVisible && editor.state === 'shown' && !isOnMain;
  const isReadOnly = editor.state === 'shown' && isOnMain;
  const [isPicking, setIsPicking] = useState(false);
  if (isPicking && !canPick) setIsPicking(false);
  useEffect(() => {
    if (isVisible) useAppStore.getState().setAppViewedVersion(appId, app.updatedAt);
  }, [isVisible, appId, app.updatedAt]);
  const sharing = useSharing(app);

  return (
    <>
      <AppToolbar app={app} isPageCovered={isReadOnly} onClose={() => onClose(appId)}>
        {canPick && (
          <PickElementButton isPicking={isPicking} onClick={() => setIsPicking(!isPicking)} />
        )}
        {isVisible && editor.state === 'closed' && !isAuthoring && (
          <WaitingChangeButton appId={appId} onClick={toggleEditor} />
        )}
        <EditButton appId={appId} state={editor.state} onClick={toggleEditor} />
        {agent && <AgentButton ref={agent.button} isOpen={agent.isOpen} onClick={agent.toggle} />}
        {sharing.button}
      </AppToolbar>
      {sharing.bar}
      {editor.state === 'shown' && (
        <Suspense fallback={<div className="h-9 shrink-0 border-b border-line bg-panel" />}>
          <MarketBranchControls appId={appId} session={editor.branch} />
        </Suspense>
      )}
      {/* Side panels belong in this row: the view keeps to the room that they leave. */}
      <div className="flex min-h-0 flex-1">
        {/* Not lazy: as a creation ends, it takes the place of a chat in which the user may be typing. */}
        {(editor.state !== 'closed' || isAuthoring) && (
          <AppEditChat appId={appId} branch={editor.branch} hidden={editor.state !== 'shown'} />
        )}
        <WcvAppView
          app={app}
          isVisible={isVisible}
          appAgentFabLabel={agent?.state === 'collapsed' ? t('appAgent.open') : undefined}
        >
          {isReadOnly && <MainAppReadOnlyOverlay />}
          {isPicking && (
            <ElementPicker
              appId={appId}
              session={editor.branch}
              onRequest={(request, ownWords) =>
                requestAppChange(appId, request, { isBuildRequest: true, ownWords })
              }
              onDone={() => focusChat(appId)}
              onExit={() => setIsPicking(false)}
            />
          )}
          <WorkspaceProgressOverlay appId={appId} />
        </WcvAppView>
        {agent && agent.state !== 'unopened' && (
          <Suspense>
            <AppAgentPanel
              app={app}
              isCollapsed={!agent.isOpen}
              takesFocus={agent.state === 'opened'}
              onCollapse={agent.toggle}
            />
          </Suspense>
        )}
      </div>
    </>
  );
});

/** Collapsing the editor gives the app its room back, but the edit session goes on. */
function useEditor(appId: string) {
  const isEditing = useUIStore((state) => state.editingAppId === appId);
  const isCollapsed = useUIStore((state) => state.editorCollapsed);
  const [branch] = useState(() => new BranchSession(appId));
  useEffect(() => (isEditing ? branch.open() : undefined), [branch, isEditing]);
  const toggle = () => {
    if (!isEditing) return useUIStore.getState().setEditingAppId(appId);
    useUIStore.setState({ editorCollapsed: !isCollapsed });
  };
  const state = isEditing ? (isCollapsed ? 'collapsed' : 'shown') : 'closed';
  return { state, toggle, branch } as const;
}
