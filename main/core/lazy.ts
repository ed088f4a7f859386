export interface Lazy<T> {
  /** Loads on the first call. After a failure the next call tries again. */
  load(): Promise<T>;
  /** The value if it is already loaded: for clean-up, which must not trigger a load. */
  readonly current: T | undefined;
}

/** Defers heavy code to its first use: `const installer = lazy(() => import('./installer.ts'))`. */
export function lazy<T>(load: () => Promise<T>): Lazy<T> {
  let loading: Promise<T> | undefined;
  let current: T | undefined;
  return {
    load() {
      loading ??= load().then(
        (value) => (current = value),
        (error) => {
          loading = undefined;
          throw error;
        },
      );
      return loading;
    },
    get current() {
      return current;
    },
  };
}
