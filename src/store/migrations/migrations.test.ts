import { afterEach, expect, test, vi } from 'vitest';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';
import { migrateAppIdLocalStorage } from './former-app-ids.ts';
import { migrateLocalStorageKeys } from './former-keys.ts';

const [formerId, id] = ['app.local.quarnrec', 'app.local.kivorec'];
const json = JSON.stringify;

afterEach(() => vi.unstubAllGlobals());

function useStorage(values: Record<string, string>): MemoryStorage {
  const storage = new MemoryStorage(Object.entries(values));
  vi.stubGlobal('localStorage', storage);
  return storage;
}

function migrate(): void {
  migrateLocalStorageKeys();
  migrateAppIdLocalStorage();
}

test('former keys and app ids arrive once under their current names', () => {
  const installed = (id: string) => json([{ package: { manifest: { id, name: formerId } } }, 1]);
  const before = {
    'qv-chat-mode': 'former',
    'kivo-chat-mode': 'current',
    'quarnagent-model': 'small',
    'quarnstrell-app-order': json([formerId, 'clock', 7]),
    'quarnstrell-installed-apps': installed(formerId),
    'kivostrell-app-groups-v1': json({
      customGroups: [formerId],
      appGroupMap: { [formerId]: 'g' },
    }),
    'kivostrell-deleted-apps-v1': json({ [formerId]: 1, [id]: 2 }),
    'kivo-sdk-active-create-session-v1': json({ appId: formerId, prompt: formerId }),
    'kivostrell-pending-apps': `not JSON ${formerId}`,
    [`quarnstrell_sdk_transcript:${formerId}`]: json([formerId]),
    'kivostrell_sdk_transcript_alias:clock': formerId,
    [`kivo-app:${formerId}:kv:quarnTakes`]: json([formerId]),
    'kivo-app:clock:kv:alarms': '[]',
  };
  const storage = useStorage(before);
  migrate();
  expect(Object.fromEntries(storage)).toEqual({
    ...before,
    'kivoagent-model': 'small',
    'kivostrell-app-order': json([id, 'clock', 7]),
    'kivostrell-installed-apps': installed(id),
    'kivostrell-app-groups-v1': json({ customGroups: [formerId], appGroupMap: { [id]: 'g' } }),
    'kivostrell-deleted-apps-v1': json({ [id]: 1 }),
    'kivo-sdk-active-create-session-v1': json({ appId: id, prompt: formerId }),
    [`kivostrell_sdk_transcript:${id}`]: json([formerId]),
    'kivostrell_sdk_transcript_alias:clock': id,
    [`kivo-app:${id}:kv:kivoTakes`]: json([formerId]),
    'kivo.ls.migrated': expect.stringMatching(/^\d+$/),
    'kivo.appid.migrated': expect.stringMatching(/^\d+$/),
  });

  writePreference('kivoagent-model', null);
  migrate();
  expect(readPreference('kivoagent-model')).toBeNull();
});

test('a value that exceeds the quota is read from its former key, and copied at a later start', () => {
  const storage = useStorage({ 'qv-large': 'value', 'qv-small': 'fits' });
  const { setItem } = storage;
  storage.setItem = (key, value) => {
    if (key === 'kivo-large') throw new Error('quota');
    setItem(key, value);
  };
  migrate();
  expect([readPreference('kivo-large'), storage.get('kivo-small')]).toEqual(['value', 'fits']);
  storage.setItem = setItem;
  migrate();
  expect(storage.get('kivo-large')).toBe('value');
});
