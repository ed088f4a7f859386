import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type ModelServer, startModelServer } from '../../testing/model-server.ts';
import { openShellApi, type ShellApi } from '../../testing/shell-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { activateSavedConfig } from './activate-saved-config.ts';
import { SWITCH_LAST_FAILURE_KEY } from './live-config.ts';
import { sanitizeFailureDetail } from './redaction.ts';
import type { SavedModelConfig } from './saved-config-list.ts';
import { loadSavedConfigs, upsertSavedConfig } from './saved-configs.ts';

const keys = { old: 'sk-key-of-the-old-route', next: 'sk-key-of-the-next-route' };
let shell: ShellApi;
let servers: Record<keyof typeof keys, ModelServer>;
const logged: unknown[] = [];

beforeAll(async () => {
  shell = openShellApi();
  for (const level of ['log', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...args) => void logged.push(...args));
  }
  const turns = () => ({ text: 'Hi' });
  servers = { old: await startModelServer({ turns }), next: await startModelServer({ turns }) };
});
afterAll(async () => {
  await shell.api.kivoagentDispose?.();
  await Promise.all(Object.values(servers).map((server) => server.close()));
  shell.close();
});
beforeEach(() => {
  for (const server of Object.values(servers)) server.requests.length = 0;
});

async function save(name: keyof typeof keys, apiKey = keys[name]): Promise<SavedModelConfig> {
  const fields = {
    provider: 'custom',
    model: `model-${name}`,
    baseUrl: servers[name].url,
    protocol: 'openai-chat',
    connectionMode: 'proxy',
    configMode: 'connection',
    providerLabel: name,
  };
  await upsertSavedConfig(fields, apiKey);
  const entry = (await loadSavedConfigs()).find(
    ({ model, hasKey }) => model === fields.model && hasKey === Boolean(apiKey),
  );
  if (!entry) throw new Error('not saved');
  return entry;
}

const slots = async () => {
  const read = (scope: string) => shell.api.safeDecryptLoad?.(scope, 'api-key');
  return [await read('kivoagent'), await read('create-cli')].map((answer) =>
    answer?.ok ? answer.value : answer,
  );
};
const routeKeys = () => [...shell.storage].filter(([key]) => key !== SWITCH_LAST_FAILURE_KEY);

/** The keys and paths that each server has seen for one message. */
async function sendOneMessage() {
  await shell.api.kivoagentRun?.({ message: 'Hi', appId: 'main-chat', op: 'chat', locale: 'en' });
  const seen = ({ requests }: ModelServer) => [
    ...new Set(requests.map(({ headers, path }) => `${headers.authorization} ${path}`)),
  ];
  return { old: seen(servers.old), next: seen(servers.next) };
}
const onOldRoute = { old: [`Bearer ${keys.old} /v1/chat/completions`], next: [] };

test('a click on a saved route makes it live, also before any engine runs', async () => {
  const next = await save('next');
  const old = await save('old');
  expect(await activateSavedConfig(next)).toEqual({ engineStarted: true });
  expect(await activateSavedConfig(old)).toEqual({ engineStarted: true });
  expect(await slots()).toEqual([keys.old, keys.old]);
  expect(Object.fromEntries(routeKeys())).toEqual({
    'kivoagent-provider-label': 'old',
    'kivoagent-config-mode': 'connection',
    'kivoagent-connection-mode': 'proxy',
    'kivoagent-provider': 'custom',
    'kivoagent-model': 'model-old',
    'kivoagent-base-url': servers.old.url,
    'kivoagent-protocol': 'openai-chat',
  });
  expect(await sendOneMessage()).toEqual(onOldRoute);
});

test('a switch that fails anywhere leaves the old route working, and leaks no secret', async () => {
  const next = await save('next');
  const before = routeKeys();
  const refuse = async () => ({
    ok: false,
    error: `no https://in.test/x?token="t0p" ${keys.next}`,
  });
  const failures = { kivoagentSetConfig: refuse, kivoagentStart: refuse, safeEncryptStore: refuse };
  for (const [member, failure] of Object.entries(failures)) {
    const working = { ...shell.api };
    let calls = 0;
    // Fails once: putting the old route back must work.
    const failOnce = (...args: never[]) =>
      // biome-ignore lint/suspicious/noExplicitAny: one of three members
      calls++ === 0 ? failure() : (working as any)[member](...args);
    Object.assign(shell.api, { [member]: failOnce });
    const switching = activateSavedConfig(next);
    if (member === 'kivoagentStart') {
      await expect(switching).rejects.toThrow('KivoAgent engine did not start');
    } else {
      await expect(switching).rejects.toThrow(
        'no [redacted-url]?token="[redacted-secret]" [redacted-key]',
      );
    }
    Object.assign(shell.api, working);
    expect(routeKeys(), member).toEqual(before);
    expect(await slots(), member).toEqual([keys.old, keys.old]);
    expect(useKivoAgentBridge.getState().configured, member).toBe(true);
    expect(await sendOneMessage(), member).toEqual(onOldRoute);
    servers.old.requests.length = 0;
  }
  expect(JSON.parse(shell.storage.get(SWITCH_LAST_FAILURE_KEY) ?? '')).toMatchObject({
    entryId: next.id,
    restoreAttempted: true,
    previous: { provider: 'custom', model: 'model-old' },
    restoreResult: {
      localStorage: { ok: true },
      safeKeys: { ok: true },
      mainProcess: { ok: true },
      bridgeConfigured: { ok: true },
    },
  });
  expect(JSON.stringify([...shell.storage, logged])).not.toMatch(/sk-key|t0p/);
});

test("a route without a key never gets another's, and the old key is restored when it can't start", async () => {
  const keyless = await save('next', '');
  await expect(activateSavedConfig(keyless)).rejects.toThrow('KivoAgent engine did not start');
  expect(await slots()).toEqual([keys.old, keys.old]);
  expect(await sendOneMessage()).toEqual(onOldRoute);
});

test('an old key that cannot be restored is never mixed with the other route', async () => {
  const next = await save('next');
  const store = shell.api.safeEncryptStore;
  shell.api.kivoagentSetConfig = async () => ({ ok: false, error: 'no' });
  shell.api.safeEncryptStore = async (scope, key, value) =>
    value === keys.old
      ? { ok: false, error: 'disk full' }
      : (store?.(scope, key, value) ?? { ok: true });
  await expect(activateSavedConfig(next)).rejects.toThrow('no');
  expect(shell.storage.get('kivoagent-base-url')).toBe(servers.next.url);
  expect(useKivoAgentBridge.getState().configured).toBe(false);
  expect(JSON.parse(shell.storage.get(SWITCH_LAST_FAILURE_KEY) ?? '').restoreResult).toMatchObject({
    safeKeys: { ok: false, error: 'disk full' },
    localStorage: { ok: false, skipped: true },
    mainProcess: { ok: false, skipped: true },
  });
  expect(servers.next.requests).toEqual([]);
});

test('secrets are redacted from error messages', () => {
  const cases = {
    'Authorization: Bearer abc.def, more':
      'Authorization: [redacted-secret] [redacted-secret], more',
    '{"api_key":"a b","x":1}': '{"api_key":"[redacted-secret]","x":1}',
    'token=abc; risk-free': 'token=[redacted-secret]; risk-free',
    'at HTTPS://a.test/b?token=c': 'at [redacted-url]?token=[redacted-secret]',
  };
  for (const [text, clean] of Object.entries(cases))
    expect(sanitizeFailureDetail(text)).toBe(clean);
});
