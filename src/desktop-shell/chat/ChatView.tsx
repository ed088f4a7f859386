import { type KeyboardEvent, useEffect, useRef } from 'react';
import { sendAbort, sendMessage } from '../../bridge/run-dispatch.ts';
import { useBridgeFor } from '../../bridge/use-bridge.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { useT } from '../../store/ui/ui-store.ts';

export function ChatView({ agentId }: { agentId: string }) {
  const t = useT();
  const messages = useChatStore((state) => state.messagesByAgent[agentId]);
  const text = useChatStore((state) => state.inputText);
  const { sending } = useBridgeFor(agentId);
  const end = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: follows each new piece of text
  useEffect(() => end.current?.scrollIntoView({ block: 'end' }), [messages]);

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
    <>
      <div role="log" aria-label={t.chat} className="flex-1 overflow-y-auto p-6">
        <div className="mx-auto flex max-w-3xl flex-col gap-3">
          {messages?.map(({ id, role, content }) =>
            content ? (
              <p key={id} data-role={role} className="chat-bubble">
                {content}
              </p>
            ) : null,
          )}
          <div ref={end} />
        </div>
      </div>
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
        <button type="button" className="main-button" onClick={sending ? sendAbort : send}>
          {sending ? t.stop : t.send}
        </button>
      </div>
    </>
  );
}
