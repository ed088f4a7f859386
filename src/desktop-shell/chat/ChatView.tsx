import { useBridgeFor } from '../../bridge/use-bridge.ts';
import { Composer } from './composer/Composer.tsx';
import { MessageList } from './list/MessageList.tsx';
import { AnswerAnnouncer } from './status/AnswerAnnouncer.tsx';
import { RunStatusBar } from './status/RunStatusBar.tsx';

export function ChatView({ agentId }: { agentId: string }) {
  const { sending, typing, toolUseStatus } = useBridgeFor(agentId);
  return (
    <>
      <MessageList
        // A list of its own for each chat, opened at its end.
        key={agentId}
        agentId={agentId}
        isAnswering={sending}
        showsStatus={typing || toolUseStatus !== null}
        tools={toolUseStatus}
      />
      <AnswerAnnouncer isAnswering={sending} />
      <RunStatusBar agentId={agentId} />
      <Composer agentId={agentId} />
    </>
  );
}
