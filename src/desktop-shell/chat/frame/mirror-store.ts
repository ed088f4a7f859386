import type { StoreApi } from 'zustand';

export type Store = Pick<StoreApi<object>, 'getState' | 'setState' | 'subscribe'>;

/** Copies every later change of one store to the other, both ways. Returns a function that ends it. */
export function mirrorStores(one: Store, other: Store, except: readonly string[] = []): () => void {
  const follow = (source: Store, target: Store) =>
    source.subscribe((now, before) => {
      // Read afresh: an earlier listener may have changed the state again.
      const changed = Object.entries(source.getState()).filter(
        ([key, value]) =>
          Reflect.get(now, key) !== Reflect.get(before, key) &&
          !Object.is(value, Reflect.get(target.getState(), key)) &&
          !except.includes(key),
      );
      if (changed.length > 0) target.setState(Object.fromEntries(changed));
    });
  const stops = [follow(one, other), follow(other, one)];
  return () => {
    for (const stop of stops) stop();
  };
}
