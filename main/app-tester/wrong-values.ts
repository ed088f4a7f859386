// Values that no page means to show: what its code has failed to find, or to add up.

/** A button that follows has no space before its label. */
const placeholder =
  /(?<![a-z'"“「.-])(?:NaN|undefined|null|\[object \w+\]|Invalid Date)(?![a-z'"”」-])/;

/** The line with the value, unless the app's own text uses the word too. */
export function findMissingValue(text: string, ownText: string): string | undefined {
  const line = text.split('\n').find((one) => placeholder.test(one));
  const [word = ''] = placeholder.exec(line ?? '') ?? [];
  return word && !ownText.includes(word) ? line?.trim().slice(0, 60) : undefined;
}

const wholeNumbers = /(?<![\d.,:/-])\d+(?![\d.,:/-])/g;

/**
 * Finds "100250" where 250 was added to 100. `added` holds the numbers that the last action has brought
 * in, and the text from before it shows what they were added to.
 */
export function findJoinedNumbers(
  before: string,
  after: string,
  added: readonly string[],
): string | undefined {
  const old = new Set(before.match(wholeNumbers));
  return after.match(wholeNumbers)?.find((number) => {
    if (old.has(number)) return false;
    return added.some((one) => {
      const rest = number.slice(0, -one.length);
      if (one.length < 2 || !number.endsWith(one) || !old.has(rest)) return false;
      // 100 and 73 make 173, however many other numbers are on the page.
      return !old.has(`${Number(number) - Number(one)}`);
    });
  });
}

/** The same for a number that was entered earlier: a total in another view. */
export const findPrefixed = (text: string, entered: ReadonlySet<string>): string | undefined =>
  text
    .match(/(?<![\d.,:/#-]|No\.? ?)0\d{2,}(?![\d.,:/-])/gi)
    ?.find((number) => entered.has(number.slice(1)));
