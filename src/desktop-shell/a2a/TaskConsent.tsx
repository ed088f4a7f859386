// The main chat can run programs, so a task from an app's page needs the user's consent.
import { Button, ConfirmDialog, useSeen } from '@kivostrell/ui';
import { useRef } from 'react';
import { create } from 'zustand';
import type { A2AMessageEnvelope } from '../../../contracts/a2a/records.ts';
import { useT } from '../../store/translate.ts';

type Answer = 'run' | 'decline' | 'decline-all';

interface Question {
  envelope: A2AMessageEnvelope;
  answer(answer: Answer): void;
}

export const useTaskQuestion = create<{ question: Question | null }>(() => ({ question: null }));

/** One question at a time. An abort withdraws it, and counts as a no. */
export function askToRunTask(envelope: A2AMessageEnvelope, signal: AbortSignal): Promise<Answer> {
  const { promise, resolve: answer } = Promise.withResolvers<Answer>();
  signal.addEventListener('abort', () => answer('decline'));
  useTaskQuestion.setState({ question: { envelope, answer } });
  return promise.finally(() => useTaskQuestion.setState({ question: null }));
}

export function TaskConsent() {
  const question = useTaskQuestion((state) => state.question);
  return question && <QuestionDialog key={question.envelope.id} question={question} />;
}

function QuestionDialog({ question }: { question: Question }) {
  const t = useT();
  const task = useRef<HTMLQuoteElement>(null);
  const isSeen = useSeen(task);
  const { from, text } = question.envelope;
  return (
    <ConfirmDialog
      open
      unaskedHint={t('shell.enterQuestion')}
      canConfirm={isSeen}
      tone="primary"
      title={t('mainChatTask.question', { name: from.displayName })}
      description={t('mainChatTask.warning')}
      confirmLabel={t('mainChatTask.run')}
      cancelLabel={t('mainChatTask.decline')}
      onAnswer={(mayRun) => question.answer(mayRun ? 'run' : 'decline')}
    >
      <p className="text-xs text-muted">{from.appId}</p>
      <blockquote
        ref={task}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long task is scrolled by keyboard
        tabIndex={0}
        className="mt-1 max-h-60 overflow-y-auto whitespace-pre-wrap break-words rounded-lg bg-fill p-3 text-sm"
      >
        {text}
      </blockquote>
      <Button tone="quiet" className="mt-2 -ml-3.5" onClick={() => question.answer('decline-all')}>
        {t('mainChatTask.declineAll')}
      </Button>
    </ConfirmDialog>
  );
}
