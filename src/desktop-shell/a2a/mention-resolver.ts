// @-mentions: the suggestions while one is typed, and the target of a finished message.
import type { A2AParticipant } from '../../../contracts/a2a/records.ts';
import { resolveLocalizedString, type SupportedLocale } from '../../../contracts/locales.ts';
import { readAgentSettings } from '../../../contracts/manifest/app-agent.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { withoutAccents } from '../list-rows/search-names.ts';

export interface A2AMentionOption {
  id: string;
  /** What choosing the option writes into the composer. */
  mention: string;
  label: string;
  description: string;
  participant: A2AParticipant;
  aliases: string[];
  /** The app has no agent. */
  disabled?: boolean;
}

export type MentionRoute =
  | { status: 'none' }
  | { status: 'ok'; targetText: string; participant: A2AParticipant; strippedText: string }
  | { status: 'ambiguous'; targetText: string; candidates: A2AParticipant[] }
  /** With `appName`, the mention names an app without an agent; otherwise it names nothing. */
  | { status: 'unsupported'; targetText: string; appName?: string };

const mainAliases = ['main', 'mainchat', 'main-chat', '主chat', '主聊天', '主会话', '主'];

const wording = {
  en: {
    mainMention: '@Main Chat',
    mainName: 'Main Chat',
    main: 'Send to main chat',
    agent: 'App agent',
    noAgent: 'No platform agent',
  },
  'zh-CN': {
    mainMention: '@主chat',
    mainName: '主 chat',
    main: '发送到主会话',
    agent: '应用 agent',
    noAgent: '未接入平台 agent',
  },
};

export function buildA2AMentionOptions(
  apps: readonly KivoAppEntry[],
  locale: SupportedLocale,
): A2AMentionOption[] {
  const words = wording[locale];
  const main: A2AMentionOption = {
    id: 'main',
    mention: words.mainMention,
    label: words.mainName,
    description: words.main,
    participant: { kind: 'main', displayName: words.mainName },
    aliases: mainAliases,
  };
  return [main, ...apps.map((app) => mentionOptionOf(app, locale))];
}

export function mentionOptionOf(app: KivoAppEntry, locale: SupportedLocale): A2AMentionOption {
  const { id, name } = app.package.manifest;
  const { enabled, displayName = '', mentionAliases } = readAgentSettings(app.package.manifest);
  const nameIn = (tag: SupportedLocale) => resolveLocalizedString(name, tag);
  const label = nameIn(locale) || nameIn('zh-CN') || nameIn('en') || id;
  const names = [id, displayName, nameIn(locale), nameIn('en'), nameIn('zh-CN')];
  return {
    id,
    mention: `@${label}`,
    label,
    description: wording[locale][enabled ? 'agent' : 'noAgent'],
    participant: { kind: 'app', appId: id, displayName: label },
    aliases: [...names, ...mentionAliases].filter((alias) => alias.trim()),
    disabled: !enabled,
  };
}

/** Best first, and the apps without an agent last. */
export function filterA2AMentionOptions(
  options: readonly A2AMentionOption[],
  query: string,
  limit = 6,
): A2AMentionOption[] {
  const wanted = normalize(query);
  return options
    .map((option) => ({
      option,
      score: Math.max(0, ...option.aliases.map((alias) => scoreOf(normalize(alias), wanted))),
    }))
    .filter(({ score }) => score > 0)
    .sort(
      (one, other) =>
        Number(!!one.option.disabled) - Number(!!other.option.disabled) ||
        other.score - one.score ||
        one.option.label.localeCompare(other.option.label),
    )
    .slice(0, limit)
    .map(({ option }) => option);
}

/** The mention being typed: everything after the last "@", which may contain spaces. */
export function extractActiveMention(text: string) {
  const start = mentionStarts(text).at(-1);
  if (start === undefined) return null;
  return { start, end: text.length, query: text.slice(start + 1).trimStart() };
}

export function applyMentionCompletion(text: string, mention: string): string {
  const active = extractActiveMention(text);
  return active ? `${text.slice(0, active.start)}${mention} ` : `${mention} ${text.trimStart()}`;
}

/** The last "@" that names a target decides, and there the longest name. */
export function resolveA2AMention(
  text: string,
  options: readonly A2AMentionOption[],
): MentionRoute {
  const starts = mentionStarts(text).reverse();
  for (const start of starts) {
    const tail = text.slice(start + 1);
    // The label counts too: the main chat's has a space that none of its aliases has.
    const lengths = options.map(({ aliases, label }) => longestMatch(tail, [...aliases, label]));
    const length = Math.max(...lengths);
    if (length === 0) continue;
    const strippedText = `${text.slice(0, start)} ${tail.slice(length)}`
      .replace(/\s+/g, ' ')
      .trim();
    const matches = options.filter((_, index) => lengths[index] === length);
    return routeTo(matches, tail.slice(0, length), strippedText);
  }
  const targetText = starts
    .map((start) => /^[^\s@]+/.exec(text.slice(start + 1))?.[0])
    .find(Boolean);
  return targetText ? { status: 'unsupported', targetText } : { status: 'none' };
}

/** Whether a text written to an app's agent is for that agent itself. */
export function isForOwnAgent(text: string, route: MentionRoute, appId: string): boolean {
  // An "@" inside a sentence may name a package or a person.
  if (route.status === 'unsupported') return !route.appName && !text.startsWith('@');
  return route.status === 'none' || (route.status === 'ok' && route.participant.appId === appId);
}

function routeTo(
  matches: A2AMentionOption[],
  targetText: string,
  strippedText: string,
): MentionRoute {
  // The main chat is the first option, and wins a tie.
  const { participant, disabled, label } = matches[0] as A2AMentionOption;
  if (participant.kind === 'app' && matches.length > 1) {
    const candidates = matches.map((match) => match.participant);
    return { status: 'ambiguous', targetText, candidates };
  }
  if (disabled) return { status: 'unsupported', targetText, appName: label };
  return { status: 'ok', targetText, participant, strippedText };
}

/** An "@" right after an ASCII letter or digit belongs to an e-mail address. */
const mentionStarts = (text: string) =>
  [...text.matchAll(/(?<![A-Za-z0-9])@/g)].map((match) => match.index);

function longestMatch(tail: string, aliases: string[]): number {
  const matching = aliases.filter((alias) => {
    if (normalize(tail.slice(0, alias.length)) !== normalize(alias)) return false;
    // Chinese needs no separator after a name.
    return /\P{ASCII}/u.test(alias) || /^[\s，。,.!?！？:：;；]?$/.test(tail.charAt(alias.length));
  });
  return Math.max(0, ...matching.map((alias) => alias.length));
}

const normalize = (text: string) =>
  withoutAccents(text.trim().replace(/^@/, '')).replace(/[\s_-]+/g, '');

function scoreOf(alias: string, query: string): number {
  if (!query) return 1;
  if (alias === query) return 100;
  if (alias.startsWith(query)) return 80;
  if (alias.includes(query)) return 60;
  return includesFuzzy(alias, query) ? 35 : 0;
}

function includesFuzzy(alias: string, query: string): boolean {
  let position = 0;
  for (const character of query) {
    position = alias.indexOf(character, position) + 1;
    if (position === 0) return false;
  }
  return true;
}
