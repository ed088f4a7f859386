/** Says whether a name holds what was typed, in any case and without its accents: "istanbul" finds "İstanbul". */
export function matchesSearch(name: string, typed: string): boolean {
  return simplify(name).includes(simplify(typed.trim()));
}

const simplify = (text: string) =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();
