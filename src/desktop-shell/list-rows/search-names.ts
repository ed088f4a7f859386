/** Says whether a name holds what was typed: "istanbul" finds "İstanbul". */
export const matchesSearch = (name: string, typed: string): boolean =>
  withoutAccents(name).includes(withoutAccents(typed.trim()));

/** In small letters too. */
export const withoutAccents = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();
