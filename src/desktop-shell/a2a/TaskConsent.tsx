// The main chat can run programs, so a task from an app's page needs the user's consent.
import { ConfirmDialog } from '@kivostrell/ui';
import { create } from 'zustand';
import type { A2AMessageEnvelope } from '../../../contracts/a2a/records.ts';
import { useT } from '../../store/translate.ts';

interface Question {
  envelope: A2AMessageEnvelope;
  answer(mayRun: boolean): void;
}

export const useTaskQuestion = create<{ question: Question | null }>(() => ({ question: null }));

/** One question at a time. An abort withdraws it, and counts as a no. */
export function askToRunTask(envelope: A2AMessageEnvelope, signal: AbortSignal): Promise<boolean> {
  const { promise, resolve: answer } = Promise.withResolvers<boolean>();
  signal.addEventListener('abort', () => answer(false));
  useTaskQuestion.setState({ question: { envelope, answer } });
  return promise.finally(() => useTaskQuestion.setState({ question: null }));
}

export function TaskConsent() {
  const t = useT();
  const question = useTaskQuestion((state) => state.question);
  if (!question) return null;
  const { id, from, text } = question.envelope;
  return (
    <ConfirmDialog
      key={id}
      open
      tone="primary"
      title={t('mainChatTask.question', { name: from.displayName })}
      description={t('mainChatTask.warning')}
      confirmLabel={t('mainChatTask.run')}
      cancelLabel={t('mainChatTask.decline')}
      onAnswer={question.answer}
    >
      <p className="text-xs text-muted">{from.appId}</p>
      <blockquote
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long task is scrolled by keyboard
        tabIndex={0}
        className="mt-1 max-h-60 overflow-y-auto whitespace-pre-wrap break-words rounded-lg bg-fill p-3 text-sm"
      >
        {text}
      </blockquote>
    </ConfirmDialog>
  );
}
