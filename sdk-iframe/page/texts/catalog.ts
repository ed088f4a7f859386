// Every text of the authoring chat page. A plain string is the same in every locale.
import {
  createTranslator,
  type Locale,
  type PlainKeyOf,
} from '../../../contracts/texts/translator.ts';
import { cardTexts } from './cards.ts';
import { chatTexts } from './chat.ts';
import { planTexts } from './plans.ts';
import { promptTexts } from './prompts.ts';
import { transcriptTexts } from './transcript.ts';

const catalog = {
  cards: cardTexts,
  chat: chatTexts,
  plans: planTexts,
  prompts: promptTexts,
  transcript: transcriptTexts,
};

export type TextKey = PlainKeyOf<typeof catalog>;

let locale: Locale = 'zh';

/** The host names the locale after the modules have loaded, so constants hold keys, not texts. */
export const t = createTranslator(catalog, () => locale);

export const getLocale = () => locale;

/** Applies to whatever is rendered from now on. */
export function setLocale(next: Locale): void {
  locale = next;
}
