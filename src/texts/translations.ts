// All texts behind keys. Each area has a file of its own and joins here; some texts hold one "%s"
// for a name that the caller fills in.
import { chatTexts } from './chat.ts';
import { welcomeTexts } from './welcome.ts';

export type Locale = 'en' | 'zh';

const en = { ...chatTexts.en, ...welcomeTexts.en };
const zh: Translations = { ...chatTexts.zh, ...welcomeTexts.zh };

export type Translations = Record<keyof typeof en, string>;
export const translations: Record<Locale, Translations> = { en, zh };
