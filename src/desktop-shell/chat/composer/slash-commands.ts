// Commands that are typed at the start of a message. This list only makes them known; each is
// recognised by its own parser when the message is sent.
import type { PlainTextKey } from '../../../texts/catalog.ts';

export interface SlashCommandSpec {
  /** Without the slash. */
  name: string;
  /** As it is shown, with a place for what may follow. */
  pattern: string;
  /** Text has to follow. */
  hasArgs: boolean;
  description: PlainTextKey;
}

export const SLASH_COMMANDS: readonly SlashCommandSpec[] = [
  {
    name: 'new',
    pattern: '/new [title]',
    hasArgs: false,
    description: 'composer.newSessionCommand',
  },
];

/** Names that begin with the word come before those that only hold it. */
export function matchSlashCommands(query: string): SlashCommandSpec[] {
  const word = query.trim().toLowerCase();
  const places = SLASH_COMMANDS.map((command) => ({ command, at: command.name.indexOf(word) }));
  return [...places.filter(({ at }) => at === 0), ...places.filter(({ at }) => at > 0)].map(
    ({ command }) => command,
  );
}

/** The commands to offer for a draft. A finished command is no longer in the way of Enter. */
export function offeredCommands(draft: string): SlashCommandSpec[] {
  const word = /^\/(\S*)$/.exec(draft)?.[1];
  if (word === undefined) return [];
  const matched = matchSlashCommands(word);
  const isFinished = matched.some(({ name, hasArgs }) => !hasArgs && name === word.toLowerCase());
  return isFinished ? [] : matched;
}

export function parseNewSessionCommand(text: string): { title?: string } | null {
  const match = /^\/new(?:\s+(\S.*))?$/i.exec(text.trim());
  if (!match) return null;
  return match[1] ? { title: match[1].trim() } : {};
}
