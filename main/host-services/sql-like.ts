// SQLite's own LIKE takes upper and lower case for the same only from A to Z: a search for "анна"
// would miss "Анна".
import type { DatabaseSync, SQLInputValue } from 'node:sqlite';

type Value = SQLInputValue;

/** From now on, LIKE disregards the case of all letters. */
export function setUnicodeLike(database: DatabaseSync): void {
  let known: { pattern: Value; quote: Value; expression: RegExp } | undefined;
  const like = (pattern: Value, text: Value, quote: Value) => {
    if (pattern === null || text === null || quote === null) return null;
    if (known?.pattern !== pattern || known.quote !== quote) {
      known = { pattern, quote, expression: toExpression(fold(pattern), fold(quote)) };
    }
    return Number(known.expression.test(fold(text)));
  };
  const options = { deterministic: true };
  database.function('like', options, (pattern, text) => like(pattern, text, ''));
  database.function('like', options, (pattern, text, quote) => like(pattern, text, quote));
}

/** An accent may be a character of its own. So is the dot of the small letter that belongs to İ. */
function fold(value: Value): string {
  const text = ArrayBuffer.isView(value) ? new TextDecoder().decode(value) : String(value);
  return text.toLowerCase().replaceAll('i\u0307', 'i').normalize('NFC');
}

/** `quote` is the character after ESCAPE, or empty. */
function toExpression(pattern: string, quote: string): RegExp {
  const parts = [''];
  const add = (source: string) => parts.push(parts.pop() + source);
  const characters = [...pattern].values();
  for (const character of characters) {
    if (character === quote) {
      const { value } = characters.next();
      // Nothing matches a pattern that ends with the escape character.
      add(value === undefined ? '(?!)' : RegExp.escape(value));
    } else if (character === '%') parts.push('');
    else add(character === '_' ? '.' : RegExp.escape(character));
  }
  const [first, ...others] = parts;
  const last = others.pop();
  if (last === undefined) return new RegExp(`^${first}$`, 'su');
  // The first place of each part is as good as any: without a search for others, no pattern is slow.
  const middle = others.map((part, index) => `(?=(.*?${part}))\\${index + 1}`);
  return new RegExp(`^${first}${middle.join('')}.*${last}$`, 'su');
}
