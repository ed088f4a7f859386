import type { MemoryEntry, MemorySearchOptions } from '../interface.ts';

type Unranked = Omit<MemoryEntry, 'score'>;

/** Splits a text into words. Chinese and Japanese text is split into character bigrams. */
function termsOf(text: string): Set<string> {
  const terms = new Set<string>();
  for (const [word] of text.toLowerCase().matchAll(/[\p{L}\p{N}]+/gu)) {
    if (!/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(word)) {
      terms.add(word);
      continue;
    }
    const characters = [...word];
    if (characters.length === 1) terms.add(word);
    for (let at = 0; at + 1 < characters.length; at++) {
      terms.add(`${characters[at]}${characters[at + 1]}`);
    }
  }
  return terms;
}

/**
 * Ranks the entries that share terms with the query, weighted by term rarity and age. Maximal
 * marginal relevance (MMR) then demotes near-duplicates.
 */
export function rank(
  query: string,
  entries: Unranked[],
  {
    limit = 10,
    halfLifeDays = 60,
    mmrLambda = 0.7,
    disableTimeDecay,
    disableMMR,
  }: MemorySearchOptions,
): MemoryEntry[] {
  const asked = termsOf(query);
  // Iterate over each entry's terms: entries are short, but a query can be a whole document.
  const found = entries.map((entry) => {
    const terms = termsOf(entry.text);
    return { entry, terms, shared: [...terms].filter((term) => asked.has(term)) };
  });
  const holders = new Map<string, number>();
  for (const term of found.flatMap(({ shared }) => shared)) {
    holders.set(term, (holders.get(term) ?? 0) + 1);
  }
  const weigh = (terms: Iterable<string>) => {
    let weight = 0;
    for (const term of terms) weight += Math.log(1 + found.length / (1 + (holders.get(term) ?? 0)));
    return weight;
  };
  const heaviest = weigh(asked) || 1;

  const candidates = found.flatMap(({ entry, terms, shared }) => {
    if (shared.length === 0) return [];
    const match = weigh(shared) / heaviest;
    const ageDays = (Date.now() - Date.parse(entry.createdAt)) / 86_400_000;
    const decay = disableTimeDecay ? 1 : 0.5 ** (Math.max(0, ageDays) / halfLifeDays);
    return [{ entry: { ...entry, score: match * decay }, terms }];
  });
  candidates.sort((one, other) => other.entry.score - one.entry.score);
  if (disableMMR) return candidates.slice(0, limit).map(({ entry }) => entry);

  const chosen: typeof candidates = [];
  const left = candidates.slice(0, limit * 5);
  while (chosen.length < limit && left.length > 0) {
    const values = left.map(({ entry, terms }) => {
      const nearest = Math.max(0, ...chosen.map((one) => similarity(one.terms, terms)));
      return mmrLambda * entry.score - (1 - mmrLambda) * nearest;
    });
    chosen.push(...left.splice(values.indexOf(Math.max(...values)), 1));
  }
  return chosen.map(({ entry }) => entry);
}

function similarity(one: Set<string>, other: Set<string>): number {
  const shared = [...one].filter((term) => other.has(term)).length;
  return shared / (one.size + other.size - shared || 1);
}
