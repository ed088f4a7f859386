import { beforeEach, expect, test, vi } from 'vitest';
import { useUIStore } from '../store/ui/ui-store.ts';
import { writeCanonicalLocalStorage } from './activate-saved-config.ts';
import { relayRoute, saveQuickRoute } from './quick-config.ts';
import { readLiveRoute } from './route-keys.ts';

const keys = new Map<string, string>();
let refusedKey = '';
vi.mock('../desktop-api.ts', () => ({
  desktopAPI: () => ({
    safeDecryptLoad: async (scope: string) => ({ ok: true, value: keys.get(scope) }),
    safeEncryptStore: async (scope: string, _name: string, key: string) => {
      if (scope === 'create-cli' && key === refusedKey) return { ok: false, error: 'disk full' };
      keys.set(scope, key);
      return { ok: true };
    },
  }),
}));

const save = (baseUrl: string, apiKey: string) =>
  saveQuickRoute(relayRoute({ baseUrl, apiKey, model: 'm' }));
const live = () => [readLiveRoute()?.baseUrl, keys.get('kivoagent'), keys.get('create-cli')];

beforeEach(async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  useUIStore.setState({ locale: 'en' });
  await save('https://old.example/v1/chat/completions/', 'old-key');
});

test('the stored key is kept for its own host, and never paired with another', async () => {
  await expect(save('https://new.example/v1', '')).rejects.toThrow('Enter the API key');
  await save('https://old.example/v2/responses', '');
  expect(live()).toEqual(['https://old.example/v2', 'old-key', 'old-key']);
});

test('a relay keeps its protocol as long as its address stays the same', async () => {
  const relay = { baseUrl: 'https://old.example/v1', provider: 'anthropic' };
  const wiring = { protocol: 'anthropic', endpointPath: '/v1/messages' };
  writeCanonicalLocalStorage({
    ...relayRoute({ baseUrl: relay.baseUrl, apiKey: '', model: 'm' }),
    ...relay,
    ...wiring,
    selectedLabel: 'Free Trial',
  });
  await save('https://old.example/v1/', '');
  expect(readLiveRoute()).toEqual({ ...relay, ...wiring, model: 'm' });
  expect(localStorage.getItem('kivoagent-provider-label')).toBe('Free Trial');
  await save('https://new.example/v1', 'new-key');
  expect(readLiveRoute()).toMatchObject({ provider: 'custom', protocol: undefined });
});

test('a key that cannot be stored leaves the old route and key in place', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  refusedKey = 'new-key';
  await expect(save('https://new.example/v1', 'new-key')).rejects.toThrow('disk full');
  expect(live()).toEqual(['https://old.example/v1', 'old-key', 'old-key']);
});
