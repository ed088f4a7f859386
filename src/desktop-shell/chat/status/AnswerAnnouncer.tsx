import { useEffect, useRef } from 'react';
import { useT } from '../../../store/translate.ts';

interface Props {
  isAnswering: boolean;
  readMessages(): readonly { id: string; role: string; content: string }[];
}

/** Tells screen readers when an answer begins, and then the whole of it instead of each streamed word. */
export function AnswerAnnouncer({ isAnswering, readMessages }: Props) {
  const t = useT();
  const latest = useRef({ t, readMessages });
  latest.current = { t, readMessages };
  const hasAnswered = useRef(false);
  /** The last message before the answer: the user's own, or one that was said already. */
  const before = useRef<string | undefined>(undefined);
  useEffect(() => {
    const { t, readMessages } = latest.current;
    const messages = readMessages();
    if (isAnswering) {
      const isOld = (id: string, role: string) => role === 'user' || id === before.current;
      before.current = messages.findLast(({ id, role }) => isOld(id, role))?.id;
      announce(t('messages.answering'));
    } else if (hasAnswered.current) {
      const start = messages.findIndex(({ id }) => id === before.current);
      // A question or a plan is a message of its own, after what led to it. Another conversation may
      // have been opened meanwhile.
      const answer = messages
        .slice(start < 0 ? -1 : start + 1)
        .filter(({ role }) => role !== 'user');
      before.current = messages.at(-1)?.id;
      // Loaded with the list of messages.
      void import('../text/spoken-text.ts').then(({ spokenText }) => {
        const texts = answer.map(({ content }) => spokenText(content)).filter(Boolean);
        announce(texts.join('\n') || t('messages.answerDone'));
      });
    }
    hasAnswered.current ||= isAnswering;
  }, [isAnswering]);
  return null;
}

/** The text stands in the chat already, so a live region would repeat it. */
const announce = (text: string) => document.ariaNotify?.(text);
