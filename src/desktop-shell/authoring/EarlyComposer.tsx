import { Textarea } from '@kivostrell/ui';
import { Composition, isComposing } from '@kivostrell/ui/input-method';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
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

/** Keys that are pressed while the keyboard moves into another page get lost, so wait for a pause. */
const PAUSE_MS = 300;

interface EarlyFieldProps {
  host: PageHost;
  isReady: boolean;
  onDone(): void;
}

function EarlyField({ host, isReady, onDone }: EarlyFieldProps) {
  const t = useT();
  const [text, setText] = useState(() => readUnsentText(host.appId) ?? '');
  /** The part of the text that the page has too, perhaps with the last letters typed into it. */
  const [knownText, setKnownText] = useState(text);
  const [composition] = useState(() => new Composition());
  const [isInComposition, setIsInComposition] = useState(false);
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
    const isBehind = text.startsWith(pageText);
    const isContinued = text.startsWith(knownText) && pageText.startsWith(knownText);
    const wanted = isContinued && !isBehind ? pageText + text.slice(knownText.length) : text;
    if (wanted === pageText) {
      const timer = setTimeout(() => {
        if (document.activeElement === field.current) host.focusPage();
        onDone();
      }, PAUSE_MS);
      return () => clearTimeout(timer);
    }
    setText(wanted);
    setKnownText(wanted);
    host.prefill(wanted, field.current?.selectionEnd);
  }, [host, isReady, isInComposition, pageText, text, knownText, onDone]);

  const change = (next: string) => {
    setText(next);
    saveUnsentText(host.appId, next);
  };
  const sendOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    if (composition.ownsKey(event.nativeEvent) || !text.trim()) return;
    host.sendWhenReady(text.trim());
    change('');
  };
  return (
    <div className="absolute inset-x-0 bottom-0 z-10 px-4 pb-4">
      <div className="rounded-2xl border border-line bg-card pb-12 shadow-card has-[textarea:focus]:border-accent">
        <Textarea
          ref={field}
          data-chat-of={host.appId}
          tone="plain"
          rows={1}
          value={text}
          aria-label={t('authoring.message')}
          placeholder={t('authoring.messageHint')}
          className="block max-h-[min(12rem,30vh)] w-full resize-none overflow-y-auto bg-transparent px-3.5 pt-3 pb-1 field-sizing-content"
          onChange={({ target }) => change(target.value)}
          onKeyDown={sendOnEnter}
          onCompositionStart={() => {
            composition.start();
            setIsInComposition(true);
          }}
          onCompositionEnd={() => {
            composition.end();
            setIsInComposition(false);
          }}
        />
      </div>
    </div>
  );
}
