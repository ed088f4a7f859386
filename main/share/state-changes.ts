/** What makes a JSON value out of an earlier one: the new value, or the parts of a list or a record. */
export type Change = { to: unknown } | { parts: Part[] };

type Part =
  /** Entries that stay, by their places in the earlier value */
  | [start: number, end: number]
  | { at: number; change: Change }
  /** Only the entries of a record have names. */
  | { add: unknown[]; names: string[] };

/**
 * Undefined if nothing differs. Takes a time that grows with the number of entries. Serialized and
 * run in the page, so it must not reference anything outside itself.
 */
export function findChange(from: unknown, to: unknown): Change | undefined {
  const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;
  const namesOf = (value: object) => (Array.isArray(value) ? [] : Object.keys(value));

  const isSame = (one: unknown, two: unknown): boolean => {
    if (!isObject(one) || !isObject(two)) return one === two;
    const [values, others] = [Object.values(one), Object.values(two)];
    if (Array.isArray(one) !== Array.isArray(two) || values.length !== others.length) return false;
    // Pages show the entries of a record in their order.
    const names = namesOf(two);
    return (
      namesOf(one).every((name, place) => name === names[place]) &&
      values.every((value, place) => isSame(value, others[place]))
    );
  };

  /** What an entry that has moved is found by. A short one is sent again, which takes no longer. */
  const idOf = (value: unknown, name?: string) => {
    if (name !== undefined) return name;
    if (isObject(value) && 'id' in value) return `id ${value.id}`;
    const text = isObject(value) ? JSON.stringify(value) : String(value);
    return text.length < 20 ? undefined : text;
  };

  const compare = (from: unknown, to: unknown): Change => {
    if (!isObject(from) || !isObject(to) || Array.isArray(from) !== Array.isArray(to)) {
      return { to };
    }
    const [old, now] = [Object.values(from), Object.values(to)];
    const [oldNames, names] = [namesOf(from), namesOf(to)];
    const isKept = (at: number, place: number) =>
      oldNames[at] === names[place] && isSame(old[at], now[place]);

    // Most changes are in one place, and the rest needs no search.
    const shorter = Math.min(old.length, now.length);
    let head = 0;
    while (head < shorter && isKept(head, head)) head++;
    let tail = 0;
    while (tail < shorter - head && isKept(old.length - tail - 1, now.length - tail - 1)) tail++;
    const oldEnd = old.length - tail;

    const places = new Map<string | undefined, number>();
    for (let at = head; at < oldEnd; at++) places.set(idOf(old[at], oldNames[at]), at);
    places.delete(undefined);
    const taken = new Set<number>();
    const isFree = (at?: number): at is number => at !== undefined && at < oldEnd && !taken.has(at);
    const findPlace = (place: number, next: number): number | undefined => {
      if (isFree(next) && isKept(next, place)) return next;
      const found = places.get(idOf(now[place], names[place]));
      if (isFree(found)) return found;
      // An entry that has no id has probably changed where it is.
      const isLikely = Array.isArray(to) && old.length === now.length && isObject(now[place]);
      return isLikely && isFree(next) ? next : undefined;
    };

    const parts: Part[] = [[0, head]];
    let next = head;
    for (let place = head; place < now.length - tail; place++) {
      const at = findPlace(place, next);
      const last = parts.at(-1) ?? [0, 0];
      if (at === undefined) {
        const added = 'add' in last ? last : { add: [], names: [] };
        if (added !== last) parts.push(added);
        added.add.push(now[place]);
        added.names.push(...names.slice(place, place + 1));
      } else if (!isKept(at, place)) {
        parts.push({ at, change: compare(old[at], now[place]) });
      } else if (Array.isArray(last) && last[1] === at) {
        last[1]++;
      } else {
        parts.push([at, at + 1]);
      }
      if (at !== undefined) taken.add(at);
      next = (at ?? next) + 1;
    }
    parts.push([oldEnd, old.length]);
    return { parts };
  };

  return isSame(from, to) ? undefined : compare(from, to);
}

/** The result shares with the earlier value what stays. Serialized too. */
export function applyChange(from: unknown, change: Change): unknown {
  if ('to' in change) return change.to;
  const old: unknown[] = Object.values(from as object);
  const names = Array.isArray(from) ? [] : Object.keys(from as object);
  const entries: [name: string | undefined, value: unknown][] = [];
  /** Each only once: a stranger's change could otherwise multiply an entry without end. */
  const take = (at: number, change?: Change) => {
    const value = Number.isInteger(at) ? old[at] : undefined;
    if (value === undefined) throw new Error('the change does not fit the state');
    old[at] = undefined;
    entries.push([names[at], change ? applyChange(value, change) : value]);
  };
  for (const part of change.parts) {
    if (Array.isArray(part)) for (let at = part[0]; at < part[1]; at++) take(at);
    else if ('at' in part) take(part.at, part.change);
    else for (const [index, value] of part.add.entries()) entries.push([part.names[index], value]);
  }
  return Array.isArray(from) ? entries.map(([, value]) => value) : Object.fromEntries(entries);
}
