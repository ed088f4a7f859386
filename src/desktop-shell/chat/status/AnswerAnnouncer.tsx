import { useEffect, useState } from 'react';
import { useT } from '../../../store/translate.ts';

/** Announces the start and end of an answer to screen readers, instead of every streamed word. */
export function AnswerAnnouncer({ isAnswering }: { isAnswering: boolean }) {
  const t = useT();
  const [hasAnswered, setAnswered] = useState(false);
  useEffect(() => {
    if (isAnswering) setAnswered(true);
  }, [isAnswering]);
  const text = isAnswering ? t('messages.answering') : hasAnswered ? t('messages.answerDone') : '';
  return (
    <p role="status" className="sr-only">
      {text}
    </p>
  );
}
