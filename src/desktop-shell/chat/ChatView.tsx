import { type KeyboardEvent } from 'react';
import { sendAbort, sendMessage } from '../../bridge/run-dispatch.ts';
import { useBridgeFor } from '../../bridge/use-bridge.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { useT } from '../../store/ui/ui-store.ts';
import './chat.css';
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
      <PlainInput agentId={agentId} isSending={sending} />
    </>
  );
}

function PlainInput({ agentId, isSending }: { agentId: string; isSending: boolean }) {
  const t = useT();
  const text = useChatStore((state) => state.inputText);
  const send = () => {
    if (!text.trim()) return;
    useChatStore.getState().setInputText('');
    void sendMessage(text.trim(), agentId);
  };
  const sendOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send();
  };
  return (
    <div className="mx-auto flex w-full max-w-3xl items-end gap-2 p-6 pt-0">
      <textarea
        aria-label={t.messageInput}
        placeholder={t.messageInput}
        rows={2}
        value={text}
        onChange={(event) => useChatStore.getState().setInputText(event.target.value)}
        onKeyDown={sendOnEnter}
        className="flex-1 resize-none rounded-xl border border-line bg-card p-3"
      />
      <button type="button" className="main-button" onClick={isSending ? sendAbort : send}>
        {isSending ? t.stop : t.send}
      </button>
    </div>
  );
}
