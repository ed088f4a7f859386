import { Composer, MessageField } from '@kivostrell/ui';
import { useEffect, useLayoutEffect, useReducer, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useStore } from 'zustand';
import { readUnsentText, saveUnsentText } from '../../store/authoring/draft-inputs.ts';
import { useT } from '../../store/translate.ts';
import type { PageHost } from './host/page-host.ts';

/** Stands in for the chat's message field while its page loads. */
export function EarlyComposer({ host }: { host: PageHost }) {
  const isReady = useStore(host.state, ({ status }) => status === 'ready');
  const [isNeeded, setIsNeeded] = useState(!isReady);
  if (!isReady && !isNeeded) setIsNeeded(true);
  return isNeeded && <EarlyField host={host} isReady={isReady} onDone={() => setIsNeeded(false)} />;
}

/** A dead key or an input method may hold the next character until its last key. */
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
  const initialText = useRef<string | undefined>(text);
  const [isInComposition, setIsInComposition] = useState(false);
  const [eventCount, noteEvent] = useReducer((count: number) => count + 1, 0);
  const field = useRef<HTMLTextAreaElement>(null);

  useLayoutEffect(() => {
    // The control that led here has gone, or the chat that this one replaces, and the focus with it.
    if (document.hasFocus() && document.activeElement === document.body) field.current?.focus();
  }, []);
  useLayoutEffect(() => {
    const { unsentText } = host.state.getState();
    const initial = initialText.current;
    if (!isReady || initial === undefined) return;
    initialText.current = undefined;
    const isContinued = [text, unsentText].every((one) => one.startsWith(initial));
    if (isContinued && !text.startsWith(unsentText))
      setText(unsentText + text.slice(initial.length));
  }, [host, isReady, text]);
  // The page then takes the focus, which this one notices.
  useEffect(() => {
    addEventListener('blur', noteEvent);
    return () => removeEventListener('blur', noteEvent);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: also when only the caret or the focus has moved
  useEffect(() => {
    if (!isReady || isInComposition) return;
    const isInField = () => document.activeElement === field.current;
    const handOver = () => {
      const { value, selectionStart, selectionEnd } = field.current as HTMLTextAreaElement;
      const hasKeyboard = isInField();
      host.handOver({ text: value, selection: [selectionStart, selectionEnd], hasKeyboard });
      // At once: the user may be about to click into this field.
      if (!hasKeyboard) flushSync(onDone);
    };
    const timer = setTimeout(handOver, isInField() && eventCount > 0 ? PAUSE_MS : 0);
    return () => clearTimeout(timer);
  }, [host, isReady, isInComposition, text, eventCount, onDone]);

  const change = (next: string) => {
    setText(next);
    saveUnsentText(host.appId, next);
  };
  const send = () => {
    if (!text.trim()) return;
    host.send(text.trim());
    change('');
  };
  return (
    <div className="absolute inset-x-0 bottom-0 z-10 px-4 pb-4">
      <Composer
        className="pb-12"
        onKeyDown={noteEvent}
        onBlur={noteEvent}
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
