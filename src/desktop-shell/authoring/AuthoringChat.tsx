import { Button } from '@kivostrell/ui';
import { KeyRound, TriangleAlert } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { PaneMessage } from '../PaneMessage.tsx';
import { EarlyComposer } from './EarlyComposer.tsx';
import {
  ensureAuthoringServer,
  keepServerRunning,
  useAuthoringServer,
} from './host/authoring-server.ts';
import type { PageHost } from './host/page-host.ts';
import { ChatWaiting, SdkIframeChat } from './host/SdkIframeChat.tsx';
import { useRunnerConfig } from './runner/use-runner-config.ts';

/** The chat column of a creation or an edit: the page, once it has its server and its model. */
export function AuthoringChat({ host, hidden }: { host: PageHost; hidden?: boolean }) {
  const t = useT();
  const { server, error } = useAuthoringServer();
  const isBusy = useStore(host.state, (state) => state.isBusy);
  const runner = useRunnerConfig(server?.agent, isBusy);
  useEffect(keepServerRunning, []);
  const isBlocked = Boolean(error || ((runner.error || runner.needsModel) && !runner.config));
  // What was sent while the chat loaded must not keep the app locked.
  useEffect(() => {
    if (isBlocked) host.stopWaiting();
  }, [host, isBlocked]);
  const connectModel = useReturnWithModel(host, runner.config !== undefined);
  return (
    <div
      hidden={hidden}
      className="relative flex w-85 max-w-3/5 shrink-0 flex-col border-r border-line bg-panel"
    >
      {runner.error && (
        <p role="alert" className="border-b border-line px-3 py-2 text-xs text-danger-text">
          {runner.error}
        </p>
      )}
      {server && runner.config && (
        <SdkIframeChat key={server.token} host={host} server={server} runner={runner.config} />
      )}
      {error && (
        <PaneMessage icon={TriangleAlert} title={t('authoring.notStarted')} description={error}>
          <Button onClick={ensureAuthoringServer}>{t('authoring.retry')}</Button>
        </PaneMessage>
      )}
      {!error && runner.needsModel && (
        <PaneMessage
          icon={KeyRound}
          title={t('authoring.needsModel')}
          description={t('authoring.needsModelHint')}
        >
          <Button tone="primary" onClick={connectModel}>
            {t('welcome.configure')}
          </Button>
        </PaneMessage>
      )}
      {!isBlocked && !(server && runner.config) && <ChatWaiting />}
      {!isBlocked && <EarlyComposer host={host} />}
    </div>
  );
}

/** Opens the settings, which end in the main chat. Once there is a model, this chat goes on. */
function useReturnWithModel({ appId }: PageHost, hasModel: boolean): () => void {
  const hasLeft = useRef(false);
  useEffect(() => {
    if (!hasModel || !hasLeft.current) return;
    hasLeft.current = false;
    const { selectedAppId, selectKivo } = useUIStore.getState();
    if (selectedAppId === null) selectKivo(appId);
  }, [hasModel, appId]);
  return () => {
    hasLeft.current = true;
    useUIStore.getState().openKivoAgentSettings();
  };
}
