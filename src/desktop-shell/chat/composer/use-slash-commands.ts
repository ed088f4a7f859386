import { type KeyboardEvent, useState } from 'react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { offeredCommands, type SlashCommandSpec } from './slash-commands.ts';

/** The commands offered for the draft, and the keys that choose among them. */
export function useSlashCommands(draft: string) {
  const [highlighted, highlight] = useState(0);
  const [dismissedDraft, dismiss] = useState<string>();
  const commands = dismissedDraft === draft ? [] : offeredCommands(draft);
  const selectedIndex = highlighted < commands.length ? highlighted : 0;

  const pick = ({ name }: SlashCommandSpec) => {
    // The blank ends the word, and with it the offer.
    useChatStore.getState().setInputText(`/${name} `);
    highlight(0);
  };
  /** True when the key was for the commands. */
  const takeKey = ({ key }: KeyboardEvent): boolean => {
    const selected = commands[selectedIndex];
    if (!selected) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step) highlight((selectedIndex + step + commands.length) % commands.length);
    else if (key === 'Enter' || key === 'Tab') pick(selected);
    else if (key === 'Escape') dismiss(draft);
    else return false;
    return true;
  };
  return { commands, selectedIndex, pick, takeKey };
}
