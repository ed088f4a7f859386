import { type KeyboardEvent, useState } from 'react';
import {
  type A2AMentionOption,
  applyMentionCompletion,
  extractActiveMention,
  filterA2AMentionOptions,
} from './mention-resolver.ts';

/** The suggestions for the mention at the end of a draft, and the keys that choose among them. */
export function useMentions(
  options: readonly A2AMentionOption[],
  draft: string,
  setDraft: (draft: string) => void,
) {
  const [highlight, setHighlight] = useState<{ draft: string; id: string }>();
  const [dismissedDraft, dismiss] = useState<string>();
  const suggestions = dismissedDraft === draft ? [] : suggest(options, draft);
  const enabled = suggestions.filter(({ disabled }) => !disabled);
  const highlightedId = highlight?.draft === draft ? highlight.id : undefined;
  const selected = enabled.find(({ id }) => id === highlightedId) ?? enabled[0];

  const pick = ({ mention }: A2AMentionOption) => setDraft(applyMentionCompletion(draft, mention));
  /** Returns true when the suggestion list consumed the key. */
  const handleKeyDown = ({ key, shiftKey }: KeyboardEvent): boolean => {
    if (key === 'Escape' && suggestions.length > 0) {
      const rest = draft.replace(/(^|\s)@[^\s@]*$/, '$1');
      dismiss(rest);
      setDraft(rest);
      return true;
    }
    if (!selected || shiftKey) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const next = step && enabled.at((enabled.indexOf(selected) + step) % enabled.length);
    if (next) setHighlight({ draft, id: next.id });
    else if (key === 'Enter' || key === 'Tab') pick(selected);
    else return false;
    return true;
  };
  return { suggestions, selected, pick, handleKeyDown };
}

function suggest(options: readonly A2AMentionOption[], draft: string): A2AMentionOption[] {
  const query = extractActiveMention(draft)?.query.toLowerCase();
  if (query === undefined) return [];
  if (!/\s/.test(query)) return filterA2AMentionOptions(options, query);
  // After a space the message begins, unless the words so far start a longer name.
  const continues = (name: string) => name.toLowerCase().startsWith(query);
  const longer = options.filter(({ label, aliases }) => [label, ...aliases].some(continues));
  return filterA2AMentionOptions(longer, query);
}
