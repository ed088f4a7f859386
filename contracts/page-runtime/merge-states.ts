/**
 * Applies one visitor's changes, from `base` to `mine`, to what others have saved since. What both
 * changed is mine, but entries of a list are kept apart, and a count goes on. Serialized and run in
 * the page, so it must not reference anything outside itself.
 */
export function mergeStates(base: unknown, mine: unknown, theirs: unknown): unknown {
  type Record = { [key: string]: unknown };
  const isRecord = (value: unknown): value is Record =>
    typeof value === 'object' && value !== null && !Array.isArray(value);
  const textOf = (value: unknown) => JSON.stringify(value) ?? '';

  const mergeRecords = (old: Record, own: Record, other: Record): Record => {
    const names = new Set([...Object.keys(other), ...Object.keys(own)]);
    const merged = [...names].map((name) => [name, merge(old[name], own[name], other[name])]);
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
  };

  /** An entry is known by its id, or else by what it says. */
  const idOf = (entry: unknown) =>
    isRecord(entry) && entry.id !== undefined ? `id ${entry.id}` : textOf(entry);

  /** Entries that say the same are told apart by their order. */
  const idsOf = (list: unknown[]) => {
    const counts = new Map<string, number>();
    return list.map((entry) => {
      const id = idOf(entry);
      const count = counts.get(id) ?? 0;
      counts.set(id, count + 1);
      return `${count} ${id}`;
    });
  };

  const mergeLists = (old: unknown[], own: unknown[], other: unknown[]): unknown[] => {
    const lists = [old, own, other];
    const hasPlaces = lists.some(
      (list) =>
        new Set(list.map(idOf)).size < list.length ||
        list.some((entry) => typeof entry !== 'string' && !isRecord(entry)),
    );
    // The fields of a board or a pair of coordinates
    if (hasPlaces && lists.every(({ length }) => length === own.length)) {
      return own.map((entry, index) => merge(old[index], entry, other[index]));
    }
    const [oldIds, ownIds, otherIds] = lists.map(idsOf) as [string[], string[], string[]];
    const merged = new Map<string, unknown>();
    const isRemoved = (id: string) => oldIds.includes(id) && !ownIds.includes(id);
    for (const [index, id] of otherIds.entries()) {
      if (isRemoved(id)) continue;
      const at = ownIds.indexOf(id);
      const entry = other[index];
      merged.set(id, at < 0 ? entry : merge(old[oldIds.indexOf(id)], own[at], entry));
    }
    const order = [...merged.keys()];
    let place = 0;
    for (const [index, id] of ownIds.entries()) {
      const found = order.indexOf(id);
      if (found >= 0) place = found + 1;
      else if (!oldIds.includes(id)) {
        merged.set(id, own[index]);
        order.splice(place++, 0, id);
      }
    }
    return order.map((id) => merged.get(id));
  };

  function merge(old: unknown, own: unknown, other: unknown): unknown {
    const [oldText, ownText, otherText] = [old, own, other].map(textOf);
    if (ownText === oldText) return other;
    if (otherText === oldText) return own;
    if (isRecord(own) && isRecord(other)) return mergeRecords(isRecord(old) ? old : {}, own, other);
    if (Array.isArray(own) && Array.isArray(other)) {
      return mergeLists(Array.isArray(old) ? old : [], own, other);
    }
    if (typeof old === 'number' && typeof own === 'number' && typeof other === 'number') {
      const step = own - old;
      if (Math.abs(step) === 1) return other + step;
    }
    return own;
  }
  return merge(base, mine, theirs);
}
