import { useEffect, useRef, useState } from 'react';
import { useT } from '../../../store/translate.ts';

interface Props {
  isAnswering: boolean;
  /** The chat's latest message. */
  readLast(): string | undefined;
}

/** Announces the start of an answer to screen readers, and then the whole instead of every streamed word. */
export function AnswerAnnouncer({ isAnswering, readLast }: Props) {
  const t = useT();
  const [text, setText] = useState('');
  const read = useRef(readLast);
  read.current = readLast;
  const hasAnswered = useRef(false);
  useEffect(() => {
    if (isAnswering) {
      hasAnswered.current = true;
      return setText(t('messages.answering'));
    }
    if (!hasAnswered.current) return;
    let isCurrent = true;
    // It loads with the list of messages.
    void import('../text/spoken-text.ts').then(({ spokenText }) => {
      if (isCurrent) setText(spokenText(read.current() ?? '') || t('messages.answerDone'));
    });
    return () => {
      isCurrent = false;
    };
  }, [isAnswering, t]);
  return (
    <p role="status" className="sr-only">
      {text}
    </p>
  );
}
