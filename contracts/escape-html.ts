const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#x27;',
};

/** Safe in element content and in quoted attributes. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => entities[character] ?? character);
}

const characters = new Map(Object.entries(entities).map(([character, name]) => [name, character]));
characters.set('&apos;', "'");

/** The text of an attribute as it is written. Names that HTML rarely needs stay as they are. */
export function unescapeHtml(text: string): string {
  return text.replace(/&(?:#(x[\da-f]{1,5}|\d{1,6})|\w{1,9});/gi, (reference, code?: string) =>
    code ? String.fromCodePoint(Number(`0${code}`)) : (characters.get(reference) ?? reference),
  );
}
