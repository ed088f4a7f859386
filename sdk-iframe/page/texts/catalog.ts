// Every text of the authoring chat page. A plain string is the same in every locale.
import { createTranslator, type Locale } from '../../../contracts/texts/translator.ts';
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

let locale: Locale = 'zh';

export const t = createTranslator(catalog, () => locale);

export const getLocale = () => locale;

/** Applies to whatever is rendered from now on. */
export function setLocale(next: Locale): void {
  locale = next;
}
