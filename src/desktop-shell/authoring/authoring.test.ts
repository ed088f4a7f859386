import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AuthoringPageMessage } from '../../../contracts/authoring/page-messages.ts';
import type { AppInstalledNotice } from '../../../contracts/ipc/app-files.ts';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import { dispatchAppEvent, SDK_PREVIEW_RENDERED_EVENT } from '../../store/apps/app-events.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { queueSdkAuthoringFollowup } from '../../store/authoring/create-session.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { autoConnect, sanitizeBlocks } from './canvas/sketch-layout.ts';
import { composeMainChatCreateHandoffPrompt } from './create-handoff-prompt.ts';
import { draftCheckpointName } from './draft/draft-name.ts';
import { useAuthoringServer } from './host/authoring-server.ts';
import { type ChatOutcome, PageHost } from './host/page-host.ts';
import { ensureClaudeCodeCliAvailable } from './runner/agent-availability.ts';
import { resolveCreateRunnerConfig, toCreateRoute } from './runner/create-cli-routing.ts';
import { loadCreateRoute } from './runner/load-create-route.ts';

const appId = 'app.local.notes';
const origin = 'http://127.0.0.1:4000';

beforeEach(() => {
  vi.stubGlobal('localStorage', new MemoryStorage());
  vi.stubGlobal('window', new EventTarget());
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** An edit chat's host, with the test in the page's place. */
function openEditHost(bridge = {}) {
  let notify = (_notice: AppInstalledNotice) => {};
  vi.stubGlobal('desktopAPI', {
    onCliAppInstalled(listener: typeof notify) {
      notify = listener;
    },
    ...bridge,
  });
  useUIStore.setState({ selectedAppId: appId, editingAppId: appId });
  const sent: (AuthoringPageMessage & { nonce: string })[] = [];
  const page = { postMessage: (message: never) => sent.push(message) };
  const outcomes: string[] = [];
  const onSettled = ({ kind }: ChatOutcome) => void outcomes.push(kind);
  const host = new PageHost({ appId, existingApp: true, onSettled });
  const disconnect = host.connect(page as unknown as Window, origin);
  host.configure({ ...resolveCreateRunnerConfig(toCreateRoute({}, ''), 'own'), themeMode: 'dark' });
  host.greetPage();
  const say = (message: object, sender = {}) => {
    const data = { nonce: sent[0]?.nonce, ...message };
    window.dispatchEvent(
      Object.assign(new Event('message'), { source: page, origin, data }, sender),
    );
  };
  say({ type: 'ready' });
  return {
    say,
    sent,
    outcomes,
    disconnect,
    isBusy: () => host.state.getState().isBusy,
    install: (runId: string) => notify({ appId, op: 'update', action: 'none', runId }),
    sentOf: (prefix: string) =>
      sent.map(({ type }) => type).filter((type) => type.startsWith(prefix)),
  };
}

test('the host hears only its own page', () => {
  const { say, isBusy } = openEditHost();
  const start = { type: 'run_started', runId: 'r1' };
  say(start, { source: {} });
  say(start, { origin: 'http://localhost:4000' });
  say({ ...start, nonce: 'guessed' });
  expect(isBusy()).toBe(false);
  say(start);
  expect(isBusy()).toBe(true);
});

test('the chat is busy until the page owes nothing, and a delivery outlasts what follows it', () => {
  const { say, sent, sentOf, isBusy, outcomes } = openEditHost();
  const owe = (...work: string[]) => say({ type: 'owed_work', work });
  owe('message');
  expect(isBusy()).toBe(true);
  say({ type: 'run_started', runId: 'r2' });
  queueSdkAuthoringFollowup(appId, 'Add tags', { isBuildRequest: true });
  owe('run', 'queue');
  say({ type: 'done', runId: 'r1' });
  say({ type: 'done', runId: 'r2' });
  say({ type: 'run_started', runId: 'r3' });
  owe('run');
  say({ type: 'aborted', runId: 'r3' });
  expect([sentOf('send'), outcomes]).toEqual([[], []]);
  owe();
  expect(outcomes).toEqual(['delivered']);
  expect(sentOf('send')).toEqual(['send']);
  expect(sent.at(-1)).toMatchObject({ prompt: 'Add tags', isBuildRequest: true });
  say({ type: 'chat_done' });
  owe();
  expect(outcomes).toEqual(['delivered', 'answered']);
});

test('a run that died with the server does not lock the app, even if no server starts again', () => {
  const { say, disconnect, isBusy, outcomes } = openEditHost();
  useAuthoringServer.setState({ server: { url: origin, token: 'a', agent: 'own' } });
  say({ type: 'run_started', runId: 'r1' });
  useAuthoringServer.setState({ server: undefined });
  disconnect();
  expect([isBusy(), outcomes]).toEqual([false, ['answered']]);
});

test('a draft lasts until a week after the user has last worked on it', async () => {
  vi.useFakeTimers();
  const dayMs = 86_400_000;
  const { hydrateFromStorage, createDraftApp } = useAppStore.getState();
  hydrateFromStorage();
  const draftId = createDraftApp();
  const { say } = openEditHost();
  vi.advanceTimersByTime(6 * dayMs);
  say({ type: 'transcript_snapshot', appId: draftId, messages: [{ id: '1' }] });
  const isThereAtNextStart = async () => {
    vi.resetModules();
    const { useAppStore: restarted } = await import('../../store/apps/app-store.ts');
    restarted.getState().hydrateFromStorage();
    return restarted.getState().isDraftApp(draftId);
  };
  vi.advanceTimersByTime(6 * dayMs);
  expect(await isThereAtNextStart()).toBe(true);
  vi.advanceTimersByTime(dayMs);
  expect(await isThereAtNextStart()).toBe(false);
});

test('an edit is ready at the first paint after its own install, or times out', () => {
  vi.useFakeTimers();
  const { say, install, sentOf } = openEditHost();
  const paint = () => dispatchAppEvent(SDK_PREVIEW_RENDERED_EVENT, appId);
  say({ type: 'run_started', runId: 'r2' });
  install('r1');
  paint();
  expect(sentOf('host_')).toEqual([]);
  install('r2');
  paint();
  vi.advanceTimersByTime(60_000);
  expect(sentOf('host_')).toEqual(['host_app_ready']);
  install('r2');
  vi.advanceTimersByTime(8000);
  expect(sentOf('host_')).toEqual(['host_app_ready', 'host_app_ready_timeout']);
});

test('an edit waits for no paint of an app that is shown elsewhere, or no longer', async () => {
  vi.useFakeTimers();
  for (const place of ['app window', 'behind another app']) {
    const location = { kind: place === 'app window' ? 'app-window-tab' : 'main-slot' };
    const { say, install, sentOf } = openEditHost({
      appViewGetSurfaceState: async () => ({ appId, location }),
    });
    say({ type: 'run_started', runId: 'r1' });
    install('r1');
    if (place !== 'app window') useUIStore.setState({ selectedAppId: 'app.local.other' });
    await vi.advanceTimersByTimeAsync(8000);
    expect(sentOf('host_'), place).toEqual(['host_app_ready']);
  }
});

test('a route takes its key and its address from one source, and without any there is none', async () => {
  expect(await loadCreateRoute('own')).toBeNull();
  vi.stubGlobal('desktopAPI', {
    safeDecryptLoad: async (scope: string) => ({ value: `${scope}-key` }),
  });
  const stored = { modelId: 'gpt-4.1', baseUrl: 'https://stored.example' };
  localStorage.setItem('kivo-create-cli-config-v1', JSON.stringify(stored));
  expect(await loadCreateRoute('own')).toMatchObject({
    baseUrl: stored.baseUrl,
    apiKey: 'create-cli-key',
    protocol: 'openai-chat',
  });
  localStorage.setItem('kivoagent-provider', 'anthropic');
  localStorage.setItem('kivoagent-model', 'large-1large-1');
  expect(await loadCreateRoute('own')).toMatchObject({
    model: 'large-1',
    baseUrl: '',
    apiKey: 'kivoagent-key',
  });
});

test('an outside agent gets a model name and a protocol that it accepts', () => {
  const renamed = { model: 'claude-sonnet-4-6', upstreamModel: 'm', protocol: 'anthropic' };
  const sidecar = 'http://127.0.0.1:5000';
  const cases = [
    ['own', 'openai-chat', 'https://a.example', undefined, { model: 'm', protocol: 'openai-chat' }],
    ['outside', 'anthropic', 'https://api.anthropic.com', undefined, { model: 'm' }],
    ['outside', 'anthropic', 'https://a.example', undefined, renamed],
    ['outside', 'openai-chat', 'https://a.example', sidecar, { ...renamed, baseUrl: sidecar }],
    [
      'outside',
      'openai-chat',
      'https://api.moonshot.cn/v1',
      undefined,
      { baseUrl: 'https://api.moonshot.cn/anthropic' },
    ],
    [
      'outside',
      'openai-chat',
      'https://api.moonshot.ai/v1',
      undefined,
      { baseUrl: 'https://api.moonshot.ai/anthropic' },
    ],
    [
      'outside',
      'openai-chat',
      'https://ark.cn-beijing.volces.com/api/coding/v3',
      undefined,
      { baseUrl: 'https://ark.cn-beijing.volces.com/api/coding' },
    ],
  ] as const;
  for (const [agent, protocol, baseUrl, sidecarUrl, expected] of cases) {
    const route = toCreateRoute({ model: 'm', protocol, baseUrl }, '');
    const config = resolveCreateRunnerConfig(route, agent, sidecarUrl);
    expect(config, `${agent} ${baseUrl}`).toMatchObject({
      ...expected,
      understandingConfig: route,
    });
  }
});

test('an outside agent is installed only after the user has agreed', async () => {
  const install = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('desktopAPI', {
    cliDetectClaudeCode: () => Promise.reject(new Error('failed')),
    cliConfirmInstallClaudeCode: async () => ({ token: 'once' }),
    cliInstallClaudeCode: install,
  });
  for (const agrees of [false, true]) {
    window.confirm = () => agrees;
    expect(await ensureClaudeCodeCliAvailable()).toBe(agrees);
  }
  expect(install.mock.calls).toEqual([[{ token: 'once' }]]);
});

test('a brief always ends with the whole list of requirements, and keeps the request', async () => {
  vi.stubGlobal('desktopAPI', { ensureSdkIframeServer: async () => ({ ok: true, url: origin }) });
  localStorage.setItem('kivoagent-provider', 'anthropic');
  localStorage.setItem('kivoagent-model', 'm');
  vi.stubGlobal('fetch', async () => Response.json({ ok: true, prompt: 'x'.repeat(9000) }));
  const cut = await composeMainChatCreateHandoffPrompt('A timer', []);
  expect([cut.length, cut.endsWith('counts as unfinished.')]).toEqual([6500, true]);

  vi.stubGlobal('fetch', async () => new Response('', { status: 500 }));
  const fallback = await composeMainChatCreateHandoffPrompt('英语沟通练习', []);
  expect(fallback).toMatch(/英语沟通练习.*counts as unfinished\.$/s);
});

test('a draft is named after its request', () => {
  const cases: [prompt: string, name: string][] = [
    ['做一个番茄钟', '番茄钟'],
    ['Clone this website. First… Website URL: https://WWW.example.com/a', 'example.com'],
    ['Clone this website. First… Website URL: ', 'Creating app'],
    ['一'.repeat(40), '一'.repeat(18)],
  ];
  useUIStore.setState({ locale: 'en' });
  for (const [prompt, name] of cases) expect(draftCheckpointName(prompt)).toBe(name);
});

test('a sketch is kept inside the canvas, and its blocks are linked', () => {
  expect(autoConnect(sanitizeBlocks(null)).join(' ')).toBe('0,1 0,2 1,2 2,3 4,5 5,6 6,7');
  expect(sanitizeBlocks([{ x: 700, y: -40, w: 100, h: 0 }])).toEqual([
    { x: 680, y: 0, w: 10, h: 10, role: 'content' },
  ]);
});
