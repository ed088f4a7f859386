import { createContext, runInContext } from 'node:vm';
import { expect, test } from 'vitest';
import { stripReservedIdentifiers } from './reserved-identifiers.ts';
import { generateRuntimeScriptBlock } from './state-runtime.ts';

/** Creates a page with the runtime installed; returns a function that evaluates scripts in it. */
function openPage(globals: object = {}): (script: string) => unknown {
  const page = createContext({ ...globals });
  const run = (script: string) => runInContext(script, page);
  run('window = globalThis');
  run(generateRuntimeScriptBlock().replace(/^<script>|<\/script>$/g, ''));
  return run;
}

test("a page's state is restored at its next start, and newer changes take precedence", async () => {
  const kept = new Map<string, unknown>();
  const kivostrell = {
    storage: {
      get: async (key: string) => ({ ok: true, value: structuredClone(kept.get(key)) }),
      set: async (key: string, value: unknown) => void kept.set(key, structuredClone(value)),
    },
  };
  const first = openPage({ kivostrell });
  expect(first('typeof state')).toBe('undefined');
  await first('initState({ count: 0, name: "a" })');
  await first('mutateState({ count: 1 }); mutateState((state) => ({ count: state.count + 1 }))');
  expect(kept.get('__appState')).toEqual({ count: 2, name: 'a' });

  const second = openPage({ kivostrell });
  second('drawn = []; function render(state) { drawn.push({ ...state }) }');
  second('initState({ count: 0, isNew: true }); changed = mutateState({ name: "b" })');
  expect(second('state.count')).toBe(0);
  await second('changed');
  expect(second('drawn')).toEqual([
    { count: 0, isNew: true, name: 'b' },
    { count: 2, isNew: true, name: 'b' },
  ]);
  expect(second('initState = 1; typeof initState')).toBe('function');
});

test('without a bridge the state lasts as long as the page', async () => {
  const page = openPage();
  await page('initState({ a: 1 }); mutateState({ a: 2 })');
  expect(await page('loadData()')).toEqual({ a: 2 });
});

test('a save that fails rejects, unless the page may not use the storage at all', async () => {
  const outcomes = { QUOTA_EXCEEDED: 'full', PERMISSION_DENIED: 2, READONLY_VIOLATION: 2 };
  for (const [__error, outcome] of Object.entries(outcomes)) {
    const get = async () => ({ ok: true, value: null });
    const set = async () => ({ __error, message: 'full' });
    const page = openPage({ kivostrell: { storage: { get, set } } });
    const change =
      'initState({ a: 1 }); mutateState({ a: 2 }).then(({ a }) => a, (e) => e.message)';
    expect(await page(change), __error).toBe(outcome);
  }
});

test('what has no room disappears again, and the next change is saved', async () => {
  const get = async () => ({ ok: true, value: { photos: ['a'] } });
  const set = async (_: string, value: object) =>
    JSON.stringify(value).length > 50 ? { __error: 'QUOTA_EXCEEDED', message: 'full' } : undefined;
  const page = openPage({ kivostrell: { storage: { get, set } } });
  await page('initState({ photos: [] })');
  page(`add = (one) => mutateState(({ photos }) => ({ photos: [...photos, one] }))
    .then(() => 'saved', (error) => error.message)`);
  expect(await page('Promise.all([add("x".repeat(50)), add("b")])')).toEqual(['full', 'full']);
  expect(page('state.photos')).toEqual(['a']);
  expect(await page('add("b")')).toBe('saved');
  expect(page('state.photos')).toEqual(['a', 'b']);
});

test('what a visitor could not save disappears again, whatever the reason', async () => {
  const outcomes = { MALFORMED_RESPONSE: 1, ANY_NEW_LIMIT: 1, READONLY_VIOLATION: 2 };
  for (const [__error, count] of Object.entries(outcomes)) {
    const get = async () => ({ ok: true, value: { count: 1 }, revision: 'r1' });
    const page = openPage({ kivostrell: { storage: { get, set: async () => ({ __error }) } } });
    await page('initState({ count: 0 })');
    await page('mutateState({ count: 2 }).catch(() => {})');
    expect(page('state.count'), __error).toBe(count);
  }
});

test('a change loads the stored state again if that failed at first, and replaces nothing of it', async () => {
  const kept: { value: unknown } = { value: { notes: ['old'], count: 3 } };
  let isReachable = false;
  const get = async () =>
    isReachable ? { ok: true, ...kept } : { __error: 'TIMEOUT', message: '' };
  const set = async (_: string, value: unknown) => void Object.assign(kept, { value });
  const page = openPage({ kivostrell: { storage: { get, set } } });
  await expect(page('initState({ notes: [], count: 0 })')).rejects.toThrow();
  await expect(page('mutateState({ count: 1 })')).rejects.toThrow();
  isReachable = true;
  await page('mutateState(({ notes }) => ({ notes: [...notes, "new"], count: 4 }))');
  expect(kept.value).toEqual({ notes: ['new', 'old'], count: 4 });
});

test("a page's top-level state declaration is merged with the runtime's, and nothing else changes", async () => {
  const page = `<p>let state = 1</p><script>"let state = 1"; const state = { a: \`\${"}"}\` };
    let __qvX, other; function f() { let state = 2; return state } const stateful = 3</script>
    <script>'{'; { let state = 4 }</script>`;
  const stripped = stripReservedIdentifiers(page);
  expect(stripped).toBe(
    page.replace('const state', 'var   state').replace('let __qvX', 'var __qvX'),
  );
  const run = openPage();
  run(/<script>(.*?)<\/script>/s.exec(stripped)?.[1] ?? '');
  expect(run('window.state.a')).toBe('}');
});
