import { useEffect, useState } from 'react';
import { useT } from '../../../store/translate.ts';

/** A screen reader hears that an answer has begun and that it is complete, not every word of it. */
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
