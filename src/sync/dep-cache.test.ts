import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sha256 } from '../log-client.ts';
import { getDepScriptTags, resolveAndCacheDeps } from './dep-cache.ts';

const disk = new Map<string, { content: string; hash: string }>();
let fetched: string[];

/** The CDN answers the paths that `answer` knows. */
function serve(answer: (path: string) => string | undefined): void {
  fetched = [];
  vi.stubGlobal('fetch', async (url: string) => {
    const path = new URL(url).pathname.slice(1);
    fetched.push(path);
    const body = answer(path);
    return new Response(body, { status: body === undefined ? 404 : 200 });
  });
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('desktopAPI', {
    depCacheRead: async (key: string) => ({ ok: disk.has(key), ...disk.get(key) }),
    depCacheWrite: async (key: string, content: string, hash: string) =>
      disk.set(key, { content, hash }),
  });
});
afterEach(() => vi.unstubAllGlobals());

const packages = (prefix: string, count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [prefix + index, '1.0.0']));

test('only the first ten packages with exact versions are fetched, and no curated one', async () => {
  serve(() => 'export {}');
  const refused = { a: '^1.2.3', b: '1.2', c: 'latest', d: '1.2.3-beta', '../e': '1.0.0' };
  const keys = await resolveAndCacheDeps({ marked: '1.0.0', ...refused, ...packages('p', 7) });
  expect(keys).toEqual([0, 1, 2, 3, 4].map((index) => `p${index}@1.0.0`));
  expect(fetched).toEqual(keys);
});

test('an oversized bundle is skipped, and the total limit ends the resolution', async () => {
  const limit = 2 * 1024 * 1024;
  serve((path) => 'x'.repeat(path.startsWith('big0') ? limit + 1 : limit));
  const keys = await resolveAndCacheDeps(packages('big', 8));
  expect(keys).toEqual([1, 2, 3, 4, 5].map((index) => `big${index}@1.0.0`));
});

test('the disk serves intact entries; a damaged one is fetched again, behind the CDN’s stub', async () => {
  const bundle = 'export default "你好</script>"';
  disk.set('intact@1.0.0', { content: 'export {}', hash: sha256('export {}') });
  disk.set('@ui/date-kit@1.0.0', { content: 'planted', hash: sha256(bundle) });
  const answers: Record<string, string> = {
    '@ui/date-kit@1.0.0': '/* stub */\nexport * from "/real.mjs";\n',
    'real.mjs': bundle,
  };
  serve((path) => answers[path]);
  const dependencies = { gone: '1.0.0', intact: '1.0.0', '@ui/date-kit': '1.0.0' };
  expect(await resolveAndCacheDeps(dependencies)).toEqual(['intact@1.0.0', '@ui/date-kit@1.0.0']);
  expect(fetched).not.toContain('intact@1.0.0');
  expect(disk.get('@ui/date-kit@1.0.0')?.content).toBe(bundle);
  const tag = getDepScriptTags(['@ui/date-kit@1.0.0']);
  expect(tag).toContain(Buffer.from(bundle).toString('base64'));
  expect(tag).toContain('window["date_kit"]');
});
