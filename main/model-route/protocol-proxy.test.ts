import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { startModelServer } from '../../testing/model-server.ts';
import { callAsShell } from '../../testing/shell-caller.ts';
import { registerProtocolProxyIPC, sidecars } from './protocol-proxy.ts';

registerProtocolProxyIPC();
afterEach(() => {
  sidecars.dispose();
  vi.useRealTimers();
});

const call = (name: string, argument: unknown) => callAsShell(`protocol-proxy:${name}`, argument);
const params = {
  upstreamBaseUrl: 'https://a.test/v1',
  upstreamApiKey: 'key',
  target: 'openai-chat',
};
const start = async (changes = {}) =>
  (
    (await call('start-sidecar', { ...params, ...changes })) as {
      data: { sidecarId: string; url: string };
    }
  ).data;
const isListening = (url: string) =>
  fetch(url).then(
    () => true,
    () => false,
  );

test('a sidecar is shared, and stops a minute after its last user or on quit', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const [first, same, other] = await Promise.all([
    start(),
    start({ upstreamBaseUrl: 'https://a.test/v1/', modelOverride: null }),
    start({ upstreamApiKey: 'other' }),
  ]);
  expect(same).toEqual(first);
  expect(other.url).not.toBe(first.url);
  const releaseAndWait = async (ms: number) => {
    await call('stop-sidecar', first);
    await vi.advanceTimersByTimeAsync(ms);
  };
  await releaseAndWait(60_000);
  await releaseAndWait(59_000);
  expect(await start()).toEqual(first);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await start()).toEqual(first);
  await releaseAndWait(0);
  await releaseAndWait(60_000);
  vi.useRealTimers();
  expect([await isListening(first.url), await isListening(other.url)]).toEqual([false, true]);
  sidecars.dispose();
  await expect.poll(() => isListening(other.url)).toBe(false);
  expect(await call('stop-sidecar', undefined)).toEqual({ ok: true });
});

test.each([
  [{ upstreamApiKey: ' ' }, 'upstreamApiKey required'],
  [{ target: 'unknown' }, "invalid target 'unknown'"],
  [{ modelOverride: '' }, 'modelOverride must be non-empty string'],
  [{ endpointPath: 'x'.repeat(257) }, 'endpointPath too long (>256 chars)'],
])('invalid start %# is refused', async (changes, reason) => {
  const error = { code: 'SIDECAR_BIND', message: `start-sidecar: ${reason}` };
  expect(await call('start-sidecar', { ...params, ...changes })).toEqual({ ok: false, error });
});

test('a connection test chats only when the model list does not settle it', async () => {
  const script = { turns: [{ text: 'Hi' }], models: ['m'], apiKey: 'key' };
  const server = await startModelServer(script);
  onTestFinished(server.close);
  const testWith = (apiKey: string) =>
    call('test-connection', { baseUrl: server.url, apiKey, protocol: 'openai-chat', model: 'm' });
  expect(await testWith('key')).toMatchObject({ data: { ok: true, via: 'models' } });
  expect(await testWith('wrong')).toMatchObject({ data: { ok: false } });
  script.models = [];
  expect(await testWith('key')).toMatchObject({ data: { ok: true, via: 'chat' } });
  await server.close();
  expect(await testWith('key')).toMatchObject({ error: { code: 'CONNECTION_FAILED' } });
});
