import { expect, test, vi } from 'vitest';
import { openShellApi } from '../../testing/shell-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import {
  clearOfficialLogin,
  loadStoredOfficialJwt,
  persistOfficialLogin,
} from './official-login.ts';
import { readLiveRouteAndKey } from './route-keys.ts';

async function openWithRoute(baseUrl: string) {
  vi.stubEnv('KIVOSTRELL_OFFICIAL_API', 'https://api.example');
  const shell = openShellApi();
  shell.storage.set('kivoagent-provider', 'openai');
  shell.storage.set('kivoagent-model', 'small');
  shell.storage.set('kivoagent-base-url', baseUrl);
  await shell.api.safeEncryptStore?.('kivoagent', 'api-key', 'old-key');
  return shell;
}

test('a refused key write fails the login and puts the old route back', async () => {
  const { api } = await openWithRoute('https://other.example');
  const before = await readLiveRouteAndKey();
  const store = api.safeEncryptStore as NonNullable<typeof api.safeEncryptStore>;
  api.safeEncryptStore = async (scope, key, value) =>
    scope === 'create-cli' && value ? { ok: false, error: 'disk full' } : store(scope, key, value);
  await expect(persistOfficialLogin({ jwt: 'token' })).rejects.toThrow('disk full');
  expect(await readLiveRouteAndKey()).toEqual(before);
});

test.each([
  ['https://api.example:8443/anthropic', { jwt: 'old-key', fromCanonical: true }],
  ['https://api.example.evil.invalid', { fromCanonical: false }],
])('the live key is an older login only on the official host: %s', async (baseUrl, login) => {
  await openWithRoute(baseUrl);
  expect(await loadStoredOfficialJwt()).toEqual(login);
});

test('a logout ends the engine, which holds the token', async () => {
  const { api } = await openWithRoute('https://other.example');
  await persistOfficialLogin({ jwt: 'token' });
  expect(await api.kivoagentGetStatus?.()).toMatchObject({ state: 'ready' });
  await clearOfficialLogin();
  expect(await api.kivoagentGetStatus?.()).toMatchObject({ state: 'no-engine' });
  expect(await readLiveRouteAndKey()).toEqual({ route: undefined, apiKey: '' });
});

test('a logout while the engine starts ends it too', async () => {
  const { api } = await openWithRoute('https://other.example');
  const { promise: isStarting, resolve } = Promise.withResolvers<void>();
  useKivoAgentBridge.subscribe(({ engineStatus }) => engineStatus === 'starting' && resolve());
  const login = persistOfficialLogin({ jwt: 'token' });
  await isStarting;
  await clearOfficialLogin();
  await login;
  expect(await api.kivoagentGetStatus?.()).toMatchObject({ state: 'no-engine' });
});
