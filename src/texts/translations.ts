// The flat tables with "%s" placeholders, kept until their last user has moved to `t`.
import type { Locale } from '../../contracts/texts/translator.ts';
import { catalog, type TextKey } from './catalog.ts';

export type { Locale };

type NameOf<Key> = Key extends `${string}.${infer Name}` ? Name : never;
export type Translations = Record<NameOf<TextKey>, string>;

function flatten(locale: Locale): Translations {
  const { bridge, chat, composer, sessions, messages, setup, modelConfig, shell } = catalog;
  const texts = {
    ...bridge,
    ...chat,
    ...composer,
    ...sessions,
    ...messages,
    ...setup,
    ...modelConfig,
    ...shell,
  };
  const entries = Object.entries(texts).map(([key, text]) => [
    key,
    (typeof text === 'string' ? text : text[locale])
      .replace('{count}', '%d')
      .replace(/\{\w+\}/, '%s'),
  ]);
  return Object.fromEntries(entries);
}

export const translations: Record<Locale, Translations> = { en: flatten('en'), zh: flatten('zh') };
