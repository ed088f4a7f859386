import { partsFrom } from '@kivostrell/kivoagent/run/words';
import { readPastedTexts } from '@kivostrell/ui/composer/pasted-texts';

/** What the user has pasted into a message, without what is too short to hold an order. Only for pages. */
export const pastedPartsOf = (message: string): string[] => partsFrom(readPastedTexts(), message);
