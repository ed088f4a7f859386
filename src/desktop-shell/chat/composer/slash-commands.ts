// Slash commands. This list only feeds the autocomplete; each command has its own parser, which
// runs when the message is sent.
import type { PlainTextKey } from '../../../texts/catalog.ts';

export interface SlashCommandSpec {
  /** Without the slash. */
  name: string;
  /** The usage shown in the list, with argument placeholders. */
  pattern: string;
  /** The command requires an argument. */
  hasArgs: boolean;
  description: PlainTextKey;
}

const SLASH_COMMANDS: readonly SlashCommandSpec[] = [
  {
    name: 'kivoapp',
    pattern: '/kivoapp <prompt>',
    hasArgs: true,
    description: 'composer.createAppCommand',
  },
  {
    name: 'new',
    pattern: '/new [title]',
    hasArgs: false,
    description: 'composer.newSessionCommand',
  },
];

/** Prefix matches sort before substring matches. */
function matchSlashCommands(query: string): SlashCommandSpec[] {
  const word = query.trim().toLowerCase();
  const places = SLASH_COMMANDS.map((command) => ({ command, at: command.name.indexOf(word) }));
  return [...places.filter(({ at }) => at === 0), ...places.filter(({ at }) => at > 0)].map(
    ({ command }) => command,
  );
}

/** The commands to suggest for a draft. None once a command is complete, so that Enter sends it. */
export function suggestedCommands(draft: string): SlashCommandSpec[] {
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
