import { expect, test } from 'vitest';
import { toReadingOrder } from './right-to-left.ts';

const turned = (text: string) => Array.from(text).reverse().join('');

test('a line is read in its direction, and its foreign words and numbers in theirs', () => {
  const cases: [fromLeft: string, text: string, isPageFromRight?: boolean][] = [
    [
      `Herzl Street 12 ${turned('יוסי כהן, תל אביב, רחוב')}`,
      'יוסי כהן, תל אביב, רחוב Herzl Street 12',
    ],
    [`(50%) ₪ 1,234.50 :${turned('סכום')}`, 'סכום: 1,234.50 ₪ (50%)'],
    [`03-555-1234 ${turned('טלפון')}`, 'טלפון 03-555-1234'],
    // In Arabic, hyphens don't hold a number together.
    [`1234-555-03 ${turned('هاتف')}`, 'هاتف 03-555-1234'],
    [`٤٥٬٠٠٠٫٥ ${turned('المبلغ')}`, 'المبلغ ٤٥٬٠٠٠٫٥'],
    [`Paid by ${turned('יוסי כהן')} on 3 May`, 'Paid by יוסי כהן on 3 May', false],
    [
      `${turned('נפתח היום')} https://example.com/welcome ${turned('האתר')}`,
      'האתר https://example.com/welcome נפתח היום',
    ],
    // Each letter in the shape that it has within the word.
    ['ﻪﻠﻟا ﺪﺒﻋ ءﻼﻋ', 'علاء عبد الله'],
  ];
  for (const [fromLeft, text, isPageFromRight = true] of cases)
    expect.soft(toReadingOrder(Array.from(fromLeft), isPageFromRight), text).toBe(text);
});
