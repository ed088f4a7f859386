import { Composer, MessageField } from '@kivostrell/ui';
import { useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { readUnsentText, saveUnsentText } from '../../store/authoring/draft-inputs.ts';
import { useT } from '../../store/translate.ts';
import { focusChatPage } from './focus-chat.ts';
import type { PageHost } from './host/page-host.ts';

/** Stands in for the chat's message field while its page loads. */
export function EarlyComposer({ host }: { host: PageHost }) {
  const isReady = useStore(host.state, ({ status }) => status === 'ready');
  const [isNeeded, setIsNeeded] = useState(!isReady);
  if (!isReady && !isNeeded) setIsNeeded(true);
  return isNeeded && <EarlyField host={host} isReady={isReady} onDone={() => setIsNeeded(false)} />;
}

/** Keys that are pressed while the keyboard moves into another page get lost, so wait for a pause. */
const PAUSE_MS = 1000;

interface EarlyFieldProps {
  host: PageHost;
  isReady: boolean;
  onDone(): void;
}

function EarlyField({ host, isReady, onDone }: EarlyFieldProps) {
  const t = useT();
  const [text, setText] = useState(() => readUnsentText(host.appId) ?? '');
  /** What the page's own copy may continue, with the last letters typed there. Used only once. */
  const [initialText, setInitialText] = useState<string | undefined>(text);
  const [isInComposition, setIsInComposition] = useState(false);
  const [keyCount, setKeyCount] = useState(0);
  const field = useRef<HTMLTextAreaElement>(null);
  const pageText = useStore(host.state, (state) => state.unsentText);

  useLayoutEffect(() => {
    const input = field.current;
    input?.setSelectionRange(input.value.length, input.value.length);
    // The control that led here has gone, or the chat that this one replaces, and the focus with it.
    if (document.hasFocus() && document.activeElement === document.body) input?.focus();
  }, []);
  // Repeated until the page has all that was typed meanwhile. It can't take over an open composition.
  // A later effect would overwrite what is typed before it runs.
  useLayoutEffect(() => {
    if (!isReady || isInComposition) return;
    const isContinued =
      initialText !== undefined &&
      text.startsWith(initialText) &&
      pageText.startsWith(initialText) &&
      !text.startsWith(pageText);
    const wanted = isContinued ? pageText + text.slice(initialText.length) : text;
    if (wanted === pageText) {
      const isTyping = keyCount > 0 && document.activeElement === field.current;
      const timer = setTimeout(
        () => {
          const input = field.current;
          if (input) host.prefill(text, [input.selectionStart, input.selectionEnd]);
          if (document.activeElement === input) focusChatPage(host.appId);
          onDone();
        },
        isTyping ? PAUSE_MS : 0,
      );
      return () => clearTimeout(timer);
    }
    setText(wanted);
    setInitialText(undefined);
    host.prefill(wanted);
  }, [host, isReady, isInComposition, pageText, text, initialText, keyCount, onDone]);

  const change = (next: string) => {
    setText(next);
    saveUnsentText(host.appId, next);
  };
  const send = () => {
    if (!text.trim()) return;
    host.sendWhenReady(text.trim());
    change('');
  };
  return (
    <div className="absolute inset-x-0 bottom-0 z-10 px-4 pb-4">
      <Composer
        className="pb-12"
        onKeyDown={() => setKeyCount((count) => count + 1)}
        onCompositionStart={() => setIsInComposition(true)}
        onCompositionEnd={() => setIsInComposition(false)}
      >
        <MessageField
          ref={field}
          data-chat-of={host.appId}
          value={text}
          label={t('authoring.message')}
          placeholder={t('authoring.messageHint')}
          onChange={change}
          onSend={send}
        />
      </Composer>
    </div>
  );
}
