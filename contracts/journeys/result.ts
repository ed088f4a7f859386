// How a journey went.
import { createTranslator, defineTexts, type Locale } from '../texts/translator.ts';

export interface JourneyResult {
  goal: string;
  durationMs: number;
  /** What the app threw or logged as an error on the way. */
  errors: string[];
  /** The labels of the controls that it has used, or names after its miss. */
  used: string[];
  /** Undefined if the app did everything as expected. */
  miss?: {
    /** Counted from 1. */
    step: number;
    stepText: string;
    expected: string;
    /** The text that the page showed instead. */
    page: string;
  };
}

const texts = defineTexts({
  miss: {
    en: 'In “{goal}”, after step {done} you expected {expected}; the page shows “{page}”',
    zh: '在「{goal}」中，第 {done} 步之后应有 {expected}，但页面显示的是「{page}」',
  },
});

/** For the app's author. An empty text if nothing was missed. */
export function describeMiss({ goal, miss }: JourneyResult, locale: Locale): string {
  if (!miss) return '';
  const { step, expected, page } = miss;
  const t = createTranslator({ journey: texts }, () => locale);
  return t('journey.miss', { goal, done: step - 1, expected, page });
}
