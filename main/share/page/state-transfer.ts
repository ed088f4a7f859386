import type { applyChange, Change, findChange } from '../state-changes.ts';
import type { InvokeHost } from './visitor-connection.ts';

export type StateTransfer = ReturnType<typeof transferState>;

/**
 * Runs in the page. Loads and saves the state that all visitors have in common. Only what differs
 * from the last state that host and page both know goes over the network.
 */
export function transferState(
  invokeHost: InvokeHost,
  find: typeof findChange,
  apply: typeof applyChange,
) {
  /** Never given to the page, which could change it. */
  let known: { value: unknown; revision: unknown } = { value: null, revision: '' };
  /** The page has to load what others have saved before it can save its own change. */
  let isOvertaken = false;
  const requestState = async () => {
    const { value: old, revision: since } = known;
    const reply = await invokeHost('loadData', { since }, isOvertaken);
    const { revision, changes } = reply as { revision: string; changes: Change[] };
    return { value: changes.reduce(apply, old), revision };
  };
  /** In a crowd, a save is often refused again, and what others have saved is requested with it. */
  let newest: ReturnType<typeof requestState> | undefined;
  const copy = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map(copy);
    return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, copy(one)]));
  };
  return {
    async load() {
      const loading = newest ?? requestState();
      newest = undefined;
      const { value, revision } = await loading;
      known = { value, revision };
      return { value: copy(value), revision };
    },

    /** `value` is JSON that nobody changes later. */
    async save(value: unknown, { revision, saveId }: { revision: unknown; saveId: unknown }) {
      const change = revision === known.revision ? find(known.value, value) : { to: value };
      if (!change) {
        isOvertaken = false;
        return { ok: true, revision };
      }
      const saving = invokeHost('mutateState', { change, revision, saveId });
      const loading = isOvertaken ? requestState() : undefined;
      loading?.catch(() => {});
      isOvertaken = await saving.then(
        () => false,
        ({ code }) => code === 'STALE_STATE',
      );
      newest = isOvertaken ? loading : undefined;
      const reply = await saving;
      known = { value, revision: (reply as { revision: string }).revision };
      return reply;
    },
  };
}
