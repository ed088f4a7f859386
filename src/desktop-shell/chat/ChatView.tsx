import { FileDropZone } from '@kivostrell/ui';
import { lazy, Suspense, useDeferredValue } from 'react';
import { useBridgeFor } from '../../bridge/use-bridge.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { useT } from '../../store/translate.ts';
import { dropOnPane } from '../pane-file-drop.ts';
import { Composer } from './composer/Composer.tsx';
import type { ChatPane } from './composer/send-draft.ts';
import { StreamingCodeCard } from './progress/StreamingCodeCard.tsx';
import { AnswerAnnouncer } from './status/AnswerAnnouncer.tsx';
import { RunStatusBar } from './status/RunStatusBar.tsx';
import { WorkflowProgress } from './status/WorkflowProgress.tsx';

const MessageList = lazy(async () => ({
  default: (await import('./list/MessageList.tsx')).MessageList,
}));
const BuildProgressCard = lazy(() => import('./progress/BuildProgressCard.tsx'));

export function ChatView(pane: ChatPane) {
  const { agentId, appId } = pane;
  const t = useT();
  const { sending, typing, toolUseStatus, buildSession } = useBridgeFor(agentId, appId);
  // The list and its renderers load after the first paint. A Suspense fallback would stay for 300 ms.
  const showsList = useDeferredValue(true, false);
  return (
    <FileDropZone label={t('composer.dropFiles')} onFiles={dropOnPane}>
      {!appId && <h1 className="sr-only">{t('shell.chat')}</h1>}
      {showsList ? (
        <MessageList
          // A list of its own for each chat, opened at its end.
          key={agentId}
          agentId={agentId}
          isAnswering={sending}
          showsStatus={!appId && (typing || toolUseStatus !== null)}
          tools={toolUseStatus}
        />
      ) : (
        <div className="flex-1" />
      )}
      <AnswerAnnouncer
        key={`${agentId} status`}
        isAnswering={sending}
        readMessages={() => useChatStore.getState().getMessages(agentId)}
      />
      <div className="mx-auto flex w-full max-w-[51rem] flex-col gap-2 px-6 pb-2 empty:hidden">
        {appId && <WorkflowProgress agentId={agentId} appId={appId} />}
        <Suspense>
          {buildSession ? <BuildProgressCard session={buildSession} /> : <StreamingCodeCard />}
        </Suspense>
      </div>
      {/* The progress card has a clock of its own. */}
      {!buildSession && <RunStatusBar agentId={agentId} />}
      <Composer {...pane} />
    </FileDropZone>
  );
}
