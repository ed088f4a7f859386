import { type KeyboardEvent, useState } from 'react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { type SlashCommandSpec, suggestedCommands } from './slash-commands.ts';

/** The commands offered for the draft, and the keys that choose among them. */
export function useSlashCommands(draft: string) {
  const [highlighted, highlight] = useState(0);
  const [dismissedDraft, dismiss] = useState<string>();
  const commands = dismissedDraft === draft ? [] : suggestedCommands(draft);
  const selectedIndex = highlighted < commands.length ? highlighted : 0;

  const pick = ({ name }: SlashCommandSpec) => {
    // The trailing space closes the suggestions.
    useChatStore.getState().setInputText(`/${name} `);
    highlight(0);
  };
  /** Returns true when the suggestion list consumed the key. */
  const handleKeyDown = ({ key }: KeyboardEvent): boolean => {
    const selected = commands[selectedIndex];
    if (!selected) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step) highlight((selectedIndex + step + commands.length) % commands.length);
    else if (key === 'Enter' || key === 'Tab') pick(selected);
    else if (key === 'Escape') dismiss(draft);
    else return false;
    return true;
  };
  return { commands, selectedIndex, pick, handleKeyDown };
}
