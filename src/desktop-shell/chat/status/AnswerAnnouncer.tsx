import { useEffect, useRef } from 'react';
import { useT } from '../../../store/translate.ts';

interface Props {
  isAnswering: boolean;
  /** The chat's latest message. */
  readLast(): string | undefined;
}

/** Tells screen readers when an answer begins, and then the whole of it instead of each streamed word. */
export function AnswerAnnouncer({ isAnswering, readLast }: Props) {
  const t = useT();
  const latest = useRef({ t, readLast });
  latest.current = { t, readLast };
  const hasAnswered = useRef(false);
  useEffect(() => {
    const { t, readLast } = latest.current;
    if (isAnswering) announce(t('messages.answering'));
    else if (hasAnswered.current) {
      // Loaded with the list of messages.
      void import('../text/spoken-text.ts').then(({ spokenText }) =>
        announce(spokenText(readLast() ?? '') || t('messages.answerDone')),
      );
    }
    hasAnswered.current ||= isAnswering;
  }, [isAnswering]);
  return null;
}

/** The text stands in the chat already, so a live region would repeat it. */
const announce = (text: string) => document.ariaNotify?.(text);
