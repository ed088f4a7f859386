// All texts behind keys. Each area has a file of its own and joins here; some texts hold one "%s"
// for a name that the caller fills in.
import { bridgeTexts } from './bridge.ts';
import { chatTexts } from './chat.ts';
import { composerTexts } from './composer.ts';
import { messageTexts } from './messages.ts';
import { modelConfigTexts } from './model-config.ts';
import { sessionTexts } from './sessions.ts';
import { setupTexts } from './setup.ts';
import { shellTexts } from './shell.ts';

export type Locale = 'en' | 'zh';

const en = {
  ...bridgeTexts.en,
  ...chatTexts.en,
  ...composerTexts.en,
  ...sessionTexts.en,
  ...messageTexts.en,
  ...setupTexts.en,
  ...modelConfigTexts.en,
  ...shellTexts.en,
};
const zh: Translations = {
  ...bridgeTexts.zh,
  ...chatTexts.zh,
  ...composerTexts.zh,
  ...sessionTexts.zh,
  ...messageTexts.zh,
  ...setupTexts.zh,
  ...modelConfigTexts.zh,
  ...shellTexts.zh,
};

export type Translations = Record<keyof typeof en, string>;
export const translations: Record<Locale, Translations> = { en, zh };
