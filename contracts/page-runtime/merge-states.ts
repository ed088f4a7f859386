/**
 * Applies one visitor's changes, from `base` to `mine`, to what others have saved since. What both
 * changed is mine, but a free place goes to the first, entries of a list are kept apart, and a count
 * goes on. Serialized and run in the page, so it must not reference anything outside itself.
 */
export function mergeStates(base: unknown, mine: unknown, theirs: unknown): unknown {
  type Record = { [key: string]: unknown };
  const isRecord = (value: unknown): value is Record =>
    typeof value === 'object' && value !== null && !Array.isArray(value);
  const textOf = (value: unknown) => JSON.stringify(value) ?? '';

  /** Whether both are saved as the same. To write their texts takes long if they hold pictures. */
  const isSame = (one: unknown, two: unknown): boolean => {
    if (one === two) return true;
    if (Array.isArray(one) && Array.isArray(two)) {
      return one.length === two.length && one.every((entry, place) => isSame(entry, two[place]));
    }
    if (isRecord(one) && isRecord(two) && !('toJSON' in one)) {
      const names = new Set([...Object.keys(one), ...Object.keys(two)]);
      return [...names].every((name) => isSame(one[name], two[name]));
    }
    return typeof one !== 'string' && textOf(one) === textOf(two);
  };

  const mergeRecords = (old: unknown, own: Record, other: Record): Record => {
    const names = new Set([...Object.keys(other), ...Object.keys(own)]);
    const isCount = (name: string) => [own, other].every((one) => typeof one[name] === 'number');
    // A record of votes has no number yet for what nobody has voted for.
    const before = (name: string) =>
      isRecord(old) ? (old[name] ?? (isCount(name) ? 0 : undefined)) : undefined;
    const merged = [...names].map((name) => [name, merge(before(name), own[name], other[name])]);
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
  };

  const isFree = (value: unknown) => value === undefined || value === null || value === '';
  const holdsEntries = (record: Record) =>
    Object.values(record).some((value) => typeof value === 'object' && value !== null);
  /**
   * Two bookings of one seat, say, of which only one can stay: a mix would name the wrong phone number. But of
   * two lists for one day, all entries stay, though each names another time at which it was begun.
   */
  const excludeEachOther = (own: Record, other: Record) =>
    !holdsEntries(own) &&
    !holdsEntries(other) &&
    Object.entries(own).some(([name, value]) => {
      const isText = [value, other[name]].every((one) => one && typeof one === 'string');
      return isText && value !== other[name];
    });

  const hasId = (entry: unknown) => isRecord(entry) && entry.id !== undefined;
  /** An entry is known by its id, or else by what it says. */
  const idOf = (entry: unknown) => (hasId(entry) ? `id ${(entry as Record).id}` : textOf(entry));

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
    const [oldPlaces, ownPlaces, otherPlaces] = lists.map(
      (list) => new Map(idsOf(list).map((id, place) => [id, place])),
    ) as [Map<string, number>, Map<string, number>, Map<string, number>];
    // What both have added without an id are two entries, even if they say the same, such as votes.
    const haveBothAdded = Math.min(own.length, other.length) > old.length;
    const isKnown = (id: string, entry: unknown) =>
      !haveBothAdded || oldPlaces.has(id) || hasId(entry);
    const merged = new Map<string, unknown[]>([['', []]]);
    for (const [id, place] of otherPlaces) {
      const at = ownPlaces.get(id);
      const entry = other[place];
      if (at !== undefined && isKnown(id, entry)) {
        merged.set(id, [merge(old[oldPlaces.get(id) ?? -1], own[at], entry)]);
      } else if (!oldPlaces.has(id)) merged.set(id, [entry]);
    }
    // New entries stay behind the one that they follow in the own list.
    let group = merged.get('');
    for (const [id, place] of ownPlaces) {
      if (merged.has(id) && isKnown(id, own[place])) group = merged.get(id);
      else if (!oldPlaces.has(id)) group?.push(own[place]);
    }
    return [...merged.values()].flat();
  };

  function merge(old: unknown, own: unknown, other: unknown): unknown {
    if (isSame(own, old)) return other;
    if (isSame(other, old)) return own;
    if (isRecord(own) && isRecord(other)) {
      return isFree(old) && excludeEachOther(own, other) ? other : mergeRecords(old, own, other);
    }
    if (Array.isArray(own) && Array.isArray(other)) {
      return mergeLists(Array.isArray(old) ? old : [], own, other);
    }
    if (typeof old === 'number' && typeof own === 'number' && typeof other === 'number') {
      const step = own - old;
      if (Math.abs(step) === 1) return other + step;
    }
    // Who has taken a free place was told so, and keeps it.
    return isFree(old) ? other || own : own;
  }
  return merge(base ?? {}, mine, theirs);
}
