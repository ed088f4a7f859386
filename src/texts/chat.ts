import { defineTexts } from '../../contracts/texts/translator.ts';

export const chatTexts = defineTexts({
  fileAttached: { en: '📎 Attached “{name}”', zh: '📎 已附上“{name}”' },
});
