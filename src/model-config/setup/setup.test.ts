import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { afterEach, assert, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type ModelServer, startModelServer } from '../../../testing/model-server.ts';
import { openShellApi, type ShellApi } from '../../../testing/shell-api.ts';
import { shippedCatalog, shippedProvider } from '../../../testing/shipped-catalog.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useCatalogStore } from '../catalog-store.ts';
import { startEngine } from '../engine-start.ts';
import { getSavedConfigApiKey, loadSavedConfigs, savedConfigsSettled } from '../saved-configs.ts';
import {
  handleBaseUrlChange,
  handleCustomModelChange,
  handleKeyChange,
  handleModelChange,
  handleProviderChange,
  handleSave,
  normalizeCustomBaseUrl,
  openSetup,
  previewSavedConfig,
  runFetchCustomModels,
  selectConfigMode,
  useSetupForm,
} from './index.ts';

let shell: ShellApi;
let closeSetup = () => {};
const logged: unknown[] = [];
const form = useSetupForm.getState;

beforeEach(() => {
  shell = openShellApi();
  logged.length = 0;
  for (const level of ['log', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...args) => void logged.push(...args));
  }
  useCatalogStore.setState({ catalog: shippedCatalog });
  closeSetup = openSetup();
});
afterEach(async () => {
  // Otherwise the next test would open with this one's text.
  useSetupForm.setState({ isConnectionEdited: false });
  closeSetup();
  await shell.api.kivoagentDispose?.();
  shell.close();
});

const embedded = { embedded: true };
const say = () =>
  shell.api.kivoagentRun?.({ message: 'Hi', appId: 'main-chat', op: 'chat', locale: 'en' });

/** Records every API key it receives. */
async function startStranger() {
  const keys: unknown[] = [];
  const server = createServer(({ headers }, response) => {
    keys.push(headers.authorization ?? headers['x-api-key']);
    response
      .writeHead(400, { 'content-type': 'application/json' })
      .end('{"error":{"message":"no"}}');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, keys };
}

async function enter(baseUrl: string, apiKey: string, model: string): Promise<void> {
  selectConfigMode('connection');
  handleBaseUrlChange(baseUrl);
  if (apiKey) handleKeyChange(apiKey);
  await normalizeCustomBaseUrl();
  handleCustomModelChange(model);
  await vi.waitFor(() =>
    expect(form().probeProgress).toMatchObject({ done: form().probeProgress.total }),
  );
}

test('an address with any text as its key is probed, tested, saved and found again, in each protocol', async () => {
  const paths = {
    anthropic: '/v1/messages',
    'openai-chat': '/v1/chat/completions',
    'openai-responses': '/v1/responses',
  } as const;
  for (const [protocol, path] of Object.entries(paths)) {
    const server = await startModelServer({
      turns: (request) => (request.protocol === protocol ? { text: 'Hi' } : { status: 404 }),
      models: ['local-model'],
    });
    onTestFinished(() => server.close());
    await enter(server.url, 'x', 'local-model');
    expect(form().probe.selected, protocol).toBe(protocol);
    // The models are asked for beside the probe, and again by a button if the server took too long.
    await vi.waitFor(async () => {
      if (form().hasNoModelList) await runFetchCustomModels();
      expect(form().customFetchedModels).toEqual(['local-model']);
    });
    await handleSave(embedded);
    expect(form().saveStatus, form().saveError ?? '').toBe('success');
    expect(useKivoAgentBridge.getState().engineStatus).toBe('running');

    server.requests.length = 0;
    await say();
    // Only the engine streams; a late protocol probe may precede its request.
    const asked = server.requests.find(({ body }) => body.stream);
    const headers = asked?.headers;
    expect(asked?.path).toBe(path);
    expect(headers?.['x-api-key'] ?? headers?.authorization).toMatch(/^(Bearer )?x$/);

    const { customBaseUrl, customModel, probe } = form();
    closeSetup();
    expect(form().apiKey).toBe('');
    closeSetup = openSetup();
    await vi.waitFor(() => expect(form().apiKey).toBe('x'));
    const again = { configMode: 'connection', customBaseUrl, customModel };
    expect(form()).toMatchObject(again);
    expect(form().probe.selected).toBe(probe.selected);
  }
  expect(await loadSavedConfigs()).toHaveLength(3);
});

test('a new key takes the place of one that the provider refuses, and no other', async () => {
  let refused = '';
  const server = await startModelServer({
    turns: ({ headers }) =>
      refused && JSON.stringify(headers).includes(refused) ? { status: 401 } : { text: 'Hi' },
  });
  onTestFinished(() => server.close());
  const save = async (key: string, model: string) => {
    await enter(server.url, key, model);
    await handleSave(embedded);
    const entries = await loadSavedConfigs();
    return Promise.all(
      entries.map(async ({ id, model }) => `${model}: ${await getSavedConfigApiKey(id)}`),
    );
  };
  await save('mine', 'one');
  expect(await save('expired', 'one')).toEqual(['one: expired', 'one: mine']);
  refused = 'expired';
  expect(await save('new', 'one')).toEqual(['one: new', 'one: mine']);
  expect(await save('new', 'two')).toEqual(['two: new', 'one: new', 'one: mine']);
  // The form then holds an entry that is not the live one.
  const one = (await loadSavedConfigs())[1];
  assert(one);
  await previewSavedConfig(one);
  refused = 'new';
  expect(await save('latest', 'one')).toEqual(['one: latest', 'two: new', 'one: mine']);
});

test('a key is never sent to another host, and is restored when its own host is selected again', async () => {
  const key = 'sk-only-for-the-first-host';
  const server = await startModelServer({ turns: () => ({ text: 'Hi' }) });
  onTestFinished(() => server.close());
  const stranger = await startStranger();
  await enter(server.url, key, 'm');
  await handleSave(embedded);
  const live = new Map(shell.storage);

  await enter(stranger.url, '', 'm');
  expect(form().apiKey).toBe('');
  await handleSave(embedded);
  expect(form()).toMatchObject({ saveStatus: 'error', forceSaveAllowed: false });
  useSetupForm.setState({ forceSaveAllowed: true });
  await handleSave({ embedded: true, isForced: true });
  expect(shell.storage).toEqual(live);

  selectConfigMode('official');
  handleProviderChange('DeepSeek');
  expect(form().apiKey).toBe('');
  selectConfigMode('connection');
  handleBaseUrlChange(server.url);
  expect(form().apiKey).toBe(key);
  // An emptied field means the stored key, at its own host only.
  handleKeyChange('');
  handleCustomModelChange('m2');
  await handleSave(embedded);
  expect(form().saveStatus).toBe('success');
  expect(shell.storage.get('kivoagent-model')).toBe('m2');
  await say();
  expect(server.requests.at(-1)?.headers.authorization).toBe(`Bearer ${key}`);

  expect(stranger.keys.filter(Boolean)).toEqual([]);
  expect(JSON.stringify([...shell.storage, logged, useKivoAgentBridge.getState()])).not.toContain(
    key,
  );
});

test('a key stays with a provider that is never asked for its models, too', async () => {
  const stranger = await startStranger();
  const provider: ProviderEntry = {
    ...shippedProvider('deepseek'),
    matchers: { hosts: ['127.0.0.1'] },
    protocols: [{ protocol: 'openai-chat', baseUrl: 'http://127.0.0.1:9/v1', path: '/v1/chat' }],
    disableDynamicModels: true,
  };
  useCatalogStore.setState({ catalog: { ...shippedCatalog, providers: [provider] } });
  selectConfigMode('connection');
  handleBaseUrlChange('http://127.0.0.1:9');
  await normalizeCustomBaseUrl();
  // Run whatever waits for a pause in typing.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  handleKeyChange('only-for-the-provider');
  await vi.runOnlyPendingTimersAsync();
  vi.useRealTimers();
  await enter(stranger.url.replace('127.0.0.1', 'localhost'), '', 'm');
  await handleSave(embedded);
  expect(form().apiKey).toBe('');
  expect(stranger.keys.filter(Boolean)).toEqual([]);
});

test('a new key stays in its field until its provider is chosen, and is not sent to the old one', async () => {
  const stranger = await startStranger();
  const providerAt = (id: string, url: string): ProviderEntry => ({
    ...shippedProvider('deepseek'),
    id,
    label: { en: id },
    matchers: { hosts: ['127.0.0.1'] },
    protocols: [{ protocol: 'openai-chat', baseUrl: `${url}/v1`, path: '/v1/chat/completions' }],
  });
  const providers = [providerAt('Old', stranger.url), providerAt('New', 'http://127.0.0.1:9')];
  useCatalogStore.setState({ catalog: { ...shippedCatalog, providers } });
  closeSetup();
  shell.storage.set('kivoagent-provider-label', 'Old');
  closeSetup = openSetup();
  expect(form().selectedLabel).toBe('Old');
  // Run whatever waits for a pause in typing.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  handleKeyChange('key-of-the-new-provider');
  await vi.runOnlyPendingTimersAsync();
  vi.useRealTimers();
  handleProviderChange('New');
  expect(form().apiKey).toBe('key-of-the-new-provider');
  expect(stranger.keys).toEqual([]);
});

test("a provider's own key finds its provider, lists its models and works at its endpoint", async () => {
  const server = await startModelServer({ turns: () => ({ text: 'Hi' }), models: ['b', 'a'] });
  onTestFinished(() => server.close());
  const origin = new URL(server.url).origin;
  const provider: ProviderEntry = {
    ...shippedProvider('deepseek'),
    label: { en: 'Local', zh: '本地' },
    matchers: { hosts: ['127.0.0.1'], keyPrefixes: ['local-'] },
    protocols: [
      { protocol: 'anthropic', baseUrl: `${origin}/claude`, path: '/claude/v1/messages' },
      { protocol: 'openai-chat', baseUrl: `${origin}/v1`, path: '/v1/chat/completions' },
    ],
  };
  useCatalogStore.setState({ catalog: { ...shippedCatalog, providers: [provider] } });
  handleKeyChange('local-key-1');
  expect(form()).toMatchObject({
    selectedLabel: 'Local',
    providerConfirmed: true,
    model: 'deepseek-v4-flash',
  });
  // The provider no longer lists the catalog's model, and its list has not been fetched yet.
  await handleSave({ embedded: false });
  expect(form()).toMatchObject({ fetchedModels: ['a', 'b'], model: 'a' });
  expect(form().saveStatus, form().saveError ?? '').toBe('success');
  await say();
  expect(new Set(server.requests.map(({ path }) => path))).toEqual(
    new Set(['/claude/v1/messages']),
  );

  // The label that was saved in one language opens in the other.
  closeSetup();
  shell.storage.set('kivoagent-provider-label', '本地');
  closeSetup = openSetup();
  await vi.waitFor(() => expect(form().apiKey).toBe('local-key-1'));
  expect(form()).toMatchObject({ configMode: 'official', model: 'a' });
  selectConfigMode('connection');
  await startEngine();
  await savedConfigsSettled();
  expect(await loadSavedConfigs()).toMatchObject([{ configMode: 'official' }]);
});

test('what was typed is still there when the screen opens again, but not its key', async () => {
  const server = await startModelServer({ turns: () => ({ text: 'Hi' }) });
  onTestFinished(() => server.close());
  await enter(server.url, 'sk-live', 'm');
  await handleSave(embedded);
  const saved = form().customBaseUrl;
  const reopen = () => {
    closeSetup();
    closeSetup = openSetup();
  };

  handleBaseUrlChange('http://127.0.0.1:9/typed');
  handleCustomModelChange('');
  reopen();
  expect(form()).toMatchObject({ customBaseUrl: 'http://127.0.0.1:9/typed', customModel: '' });
  await vi.waitFor(() => expect(form().storedKeyHost).toBe(new URL(server.url).host));
  expect(form().apiKey).toBe('');

  // Choosing a saved config replaces the typed text.
  const [entry] = await loadSavedConfigs();
  if (!entry) throw new Error('nothing was saved');
  await previewSavedConfig(entry);
  reopen();
  expect(form()).toMatchObject({ customBaseUrl: saved, customModel: 'm' });
});

test('a save that the test refuses writes nothing until it is forced', async () => {
  const server = await startModelServer({ turns: () => ({ text: 'Hi' }), apiKey: 'right-key' });
  onTestFinished(() => server.close());
  await enter(`${server.url}/chat/completions`, 'wrong-key', 'm');
  expect(form()).toMatchObject({ authFailed: true, hintedProtocol: 'openai-chat' });
  const before = new Map(shell.storage);
  await handleSave(embedded);
  expect(form()).toMatchObject({
    saveStatus: 'error',
    forceSaveAllowed: true,
    testStatus: { kind: 'fail', message: '401: invalid api key' },
  });
  // Saving again retries the test.
  await handleSave(embedded);
  expect(shell.storage).toEqual(before);
  await handleSave({ embedded: true, isForced: true });
  expect(shell.storage.get('kivoagent-endpoint-path')).toBe('/v1/chat/completions');
});

test('a server that was started after the first try is found, whatever it speaks', async () => {
  const { url, close } = await startModelServer({ turns: [] });
  await close();
  await enter(url, 'x', 'm');
  await handleSave(embedded);
  expect(form()).toMatchObject({ saveStatus: 'error', testStatus: { kind: 'fail', status: 0 } });
  const server = await startModelServer(
    {
      turns: ({ protocol }) => (protocol === 'openai-responses' ? { text: 'Hi' } : { status: 404 }),
    },
    Number(new URL(url).port),
  );
  onTestFinished(() => server.close());
  await handleSave(embedded);
  expect(form().saveStatus).toBe('success');
  expect(shell.storage.get('kivoagent-protocol')).toBe('openai-responses');
});

test('a misspelt model is reported with the error of the protocol that the server speaks', async () => {
  const server = await startModelServer({
    turns: ({ protocol, body }) => {
      if (protocol !== 'openai-chat') return { status: 404 };
      return body.model ? { status: 404, error: 'no such model' } : { status: 400 };
    },
  });
  onTestFinished(() => server.close());
  await enter(server.url, 'x', 'misspelt');
  await handleSave(embedded);
  expect(form().testStatus).toMatchObject({ kind: 'fail', message: '404: no such model' });
});

test('a run in progress keeps its model when another one is saved, and the next run gets that', async () => {
  const saved = Promise.withResolvers<void>();
  const first = await startModelServer({
    async turns({ body }) {
      if (!body.stream) return { text: 'Hi' };
      const isBegun = JSON.stringify(body.messages).includes('list_files');
      if (!isBegun) await saved.promise;
      return isBegun ? { text: 'Done' } : { tools: [{ name: 'list_files', input: {} }] };
    },
  });
  const second = await startModelServer({ turns: () => ({ text: 'Hi' }) });
  onTestFinished(async () => void (await Promise.all([first.close(), second.close()])));
  await enter(first.url, 'x', 'm1');
  await handleSave(embedded);
  const running = say();
  const streamed = ({ requests }: ModelServer) => requests.filter(({ body }) => body.stream);
  await vi.waitFor(() => expect(streamed(first)).toHaveLength(1));
  await enter(second.url, 'x', 'm2');
  await handleSave(embedded);
  saved.resolve();
  await running;
  expect(streamed(first).map(({ body }) => body.model)).toEqual(['m1', 'm1']);
  await say();
  expect(streamed(second).map(({ body }) => body.model)).toEqual(['m2']);
});

test('a save goes on when the screen closes, and the key is forgotten after it', async () => {
  const server = await startModelServer({ turns: () => ({ text: 'Hi' }) });
  onTestFinished(() => server.close());
  await enter(server.url, 'x', 'm');
  const saved = handleSave(embedded);
  closeSetup();
  await saved;
  expect(shell.storage.get('kivoagent-config-mode')).toBe('connection');
  expect(await shell.api.kivoagentGetStatus?.()).toMatchObject({ state: 'ready' });
  expect(form()).toMatchObject({ saving: false, apiKey: '', knownKeys: {} });
});

test('a key that cannot be stored leaves the old route in place and says why', async () => {
  const server = await startModelServer({ turns: () => ({ text: 'Hi' }) });
  onTestFinished(() => server.close());
  await enter(server.url, 'first-key', 'm1');
  await handleSave(embedded);
  const before = new Map(shell.storage);
  const store = shell.api.safeEncryptStore;
  shell.api.safeEncryptStore = async (scope, key, value) =>
    value === 'other-key'
      ? { ok: false, error: 'disk full' }
      : ((await store?.(scope, key, value)) ?? { ok: true });
  handleKeyChange('other-key');
  handleCustomModelChange('m2');
  await handleSave(embedded);
  expect(form()).toMatchObject({
    saveStatus: 'error',
    saveError: expect.stringContaining('disk full'),
  });
  before.set('kivoagent-connection-probes', shell.storage.get('kivoagent-connection-probes') ?? '');
  expect(shell.storage).toEqual(before);
  expect(await shell.api.safeDecryptLoad?.('kivoagent', 'api-key')).toMatchObject({
    value: 'first-key',
  });
});

test('a relay with paths of its own reopens as it was, and a preview makes nothing live', async () => {
  const server = await startModelServer({
    turns: ({ path }) => (path === '/anthropic/v1/messages' ? { text: 'Hi' } : { status: 404 }),
  });
  onTestFinished(() => server.close());
  const origin = new URL(server.url).origin;
  await enter(`${origin}/anthropic/v1/messages`, 'relay-key', 'm');
  await handleSave(embedded);
  const [entry] = await loadSavedConfigs();
  if (!entry) throw new Error('not saved');

  selectConfigMode('official');
  handleProviderChange('OpenAI (GPT)');
  handleModelChange('gpt-5.5');
  const before = new Map(shell.storage);
  // The probe snapshot is only a cache: the saved route alone must be enough.
  shell.storage.delete('kivoagent-connection-probes');
  before.delete('kivoagent-connection-probes');
  await previewSavedConfig(entry);
  expect(shell.storage).toEqual(before);
  expect(form()).toMatchObject({
    configMode: 'connection',
    customBaseUrl: `${origin}/anthropic`,
    apiKey: 'relay-key',
    probe: { selected: 'anthropic', anthropic: { endpoint: '/v1/messages' } },
  });
  server.requests.length = 0;
  await handleSave(embedded);
  expect(form().saveStatus).toBe('success');
  expect(server.requests.map(({ path }) => path)).toEqual(['/anthropic/v1/messages']);
});
