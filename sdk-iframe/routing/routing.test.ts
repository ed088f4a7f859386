import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MODEL_KEY } from '../../testing/authoring-script.ts';
import { startAuthoringServer } from '../../testing/authoring-server.ts';
import { type ModelTurn, startModelServer } from '../../testing/model-server.ts';
import { chooseApiKey, readRequestRoute } from '../model-proxy/request-route.ts';
import { fallbackRouteIntent } from './keyword-intent.ts';

async function setUp(turns: ModelTurn[]) {
  const server = await startAuthoringServer();
  const model = await startModelServer({ turns, apiKey: MODEL_KEY });
  onTestFinished(() => model.close());
  const route = { baseUrl: model.url, apiKey: MODEL_KEY, model: 'scripted-model' };
  const ask = async (task: string, body: object) =>
    (await server.post(`/api/${task}`, { ...route, ...body })).json();
  return { server, model, ask };
}

test.each([
  ['anthropic', 'max_tokens'],
  ['openai-chat', 'max_completion_tokens'],
  ['openai-responses', 'max_output_tokens'],
])('the four tasks call the model over %s', async (protocol, limitField) => {
  const { ask, model } = await setUp([
    { text: '**你想**做一个\n记账应用。' },
    { text: '```json\n{"intent":"edit_app","confidence":1.7,"reply":" 好 "}\n```' },
    { text: '<think>hm</think>## 颜色\n可以用**蓝色**。' },
    { text: '一个记账应用' },
  ]);
  const body = { protocol, prompt: '蓝一点', selectedElements: [{ selector: '#go', text: 'Go' }] };
  expect([
    await ask('understand', body),
    await ask('route-intent', body),
    await ask('chat-answer', body),
    await ask('create-handoff-prompt', body),
  ]).toEqual([
    { ok: true, understanding: '你想做一个 记账应用。' },
    { ok: true, intent: 'edit_app', confidence: 1, reply: '好' },
    { ok: true, answer: '颜色\n可以用蓝色。' },
    { ok: true, prompt: '一个记账应用' },
  ]);
  expect(model.requests[2]).toMatchObject({ protocol, body: { [limitField]: 420 } });
  expect(JSON.stringify(model.requests[2]?.body)).toContain('1. selector=#go text=Go');
});

test('an English user’s messages reach the model in English prompts', async () => {
  const { ask, model } = await setUp(Array(4).fill({ text: 'Hm' }));
  const transcriptContext = [{ role: 'user', text: 'A clock' }];
  const body = { locale: 'en', protocol: 'openai-chat', prompt: 'Make it blue', transcriptContext };
  const selectedElements = [{ selector: '#go' }];
  for (const task of ['understand', 'route-intent', 'chat-answer', 'create-handoff-prompt']) {
    await ask(task, { ...body, selectedElements });
  }
  expect(model.requests).toHaveLength(4);
  expect(JSON.stringify(model.requests.map((one) => one.body))).not.toMatch(/\p{Script=Han}/u);
  // Users ask here what the buttons around the app do.
  expect(JSON.stringify(model.requests[2]?.body)).toContain('**Merge** makes them');
});

test('the model can take a message for a yes only where the user was asked', async () => {
  const { ask, model } = await setUp(Array(2).fill({ text: '{"intent":"confirm_create"}' }));
  const body = { protocol: 'openai-chat', prompt: 'ja doe' };
  const reply = await ask('route-intent', { ...body, awaitsConfirmation: true });
  expect(reply).toMatchObject({ intent: 'confirm_create' });
  await ask('route-intent', body);
  const offersYes = model.requests.map((one) =>
    JSON.stringify(one.body).includes('confirm_create'),
  );
  expect(offersYes).toEqual([true, false]);
});

test('the confirmation of a new app knows the apps that the user may mean instead', async () => {
  const { ask, model, server } = await setUp([{ text: 'Hm' }]);
  const folder = join(server.config.appDataRoot, 'app.local.app-tea', 'main');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'index.html'), '<h1>Tea</h1>');
  const manifest = { schema_version: 2, id: 'app.local.app-tea', name: 'Çay' };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  await ask('understand', { locale: 'en', protocol: 'openai-chat', prompt: 'Çaya fiyat ekle' });
  expect(JSON.stringify(model.requests[0]?.body)).toMatch(/apps .*Çay.*request: Çaya/);
});

test('every task has a fallback, which shows the key nowhere', async () => {
  const { ask, server } = await setUp(Array(5).fill({ status: 400, error: `bad ${MODEL_KEY}` }));
  const protocol = 'openai-responses';
  const transcriptContext = [{ role: 'user', text: '用户：电话模拟器，AI 扮演对方，你怎么看？' }];
  const replies = [
    await ask('understand', { protocol, prompt: '补充：记账' }),
    await ask('route-intent', { protocol, prompt: '把标题改成蓝色' }),
    await ask('chat-answer', { protocol, prompt: '为什么', existingApp: true, appId: 'APP-1' }),
    await ask('create-handoff-prompt', {
      protocol,
      prompt: '可以，现在开始创建',
      transcriptContext,
    }),
    await ask('route-intent', { prompt: '' }),
  ];
  expect(replies).toMatchObject([
    { fallback: true, understanding: '你想创建 记账' },
    { fallback: true, intent: 'edit_app' },
    { fallback: true, error: 'bad [key]', endpoint: expect.stringMatching(/v1\/responses$/) },
    { fallback: true, prompt: expect.stringContaining('扮演不同角色') },
    { error: 'prompt required' },
  ]);
  expect(server.output()).not.toContain(MODEL_KEY);
});

test('an understanding survives a failed direct call through the coding agent', async () => {
  const { ask } = await setUp([{ status: 400 }, { text: '你想做一个时钟。' }]);
  expect(await ask('understand', { prompt: '时钟' })).toEqual({
    ok: true,
    understanding: '你想做一个时钟。',
  });
});

test.skipIf(process.platform !== 'linux')(
  'the server and its agent reach the model through the proxy of the system’s settings',
  async () => {
    const model = await startModelServer({
      turns: [{ status: 400 }, { text: '你想做一个时钟。' }],
      apiKey: MODEL_KEY,
    });
    const proxy = createServer().on('connect', (_request, socket) => {
      const target = connect(Number(new URL(model.url).port), '127.0.0.1', () => {
        socket.write('HTTP/1.1 200 OK\r\n\r\n');
        target.pipe(socket).pipe(target);
      });
      for (const end of [socket, target]) end.on('error', () => target.destroy());
    });
    await once(proxy.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(async () => {
      await model.close();
      proxy.close();
    });

    const programs = mkdtempSync(join(tmpdir(), 'gsettings-'));
    const settings = `#!/bin/sh
echo "org.gnome.system.proxy mode 'manual'"
echo "org.gnome.system.proxy.http host '127.0.0.1'"
echo "org.gnome.system.proxy.http port ${(proxy.address() as AddressInfo).port}"
`;
    writeFileSync(join(programs, 'gsettings'), settings, { mode: 0o755 });
    const variables = Object.keys(process.env).filter((name) => /_proxy$/i.test(name));
    const server = await startAuthoringServer({
      env: {
        ...Object.fromEntries(variables.map((name) => [name, ''])),
        XDG_CURRENT_DESKTOP: 'GNOME',
        PATH: [programs, process.env.PATH].join(delimiter),
      },
    });
    const route = {
      baseUrl: 'http://model.anthropic.com/v1',
      apiKey: MODEL_KEY,
      model: 'scripted',
    };
    const reply = await server.post('/api/understand', { ...route, prompt: '时钟' });
    expect(await reply.json()).toEqual({ ok: true, understanding: '你想做一个时钟。' });
  },
);

test('the model cannot start a creation that the message does not name', async () => {
  const { ask } = await setUp([{ text: '{"intent":"create_app","confidence":0.9}' }]);
  const reply = await ask('route-intent', { prompt: '帮我做一个记账应用' });
  expect(reply).toMatchObject({ intent: 'clarify', confidence: 0.66 });
});

test('the keyword classifier', () => {
  const history = [{ role: 'assistant', text: '这个应用可以有这些功能' } as const];
  const cases: [string, string, number][] = [
    ['为什么下载不了，修复这个bug', 'edit_app', 0.9],
    ['先别改，只诊断一下', 'chat_only', 0.85],
    ['what does this prefix do?', 'chat_only', 0.7],
    ['Fix the total', 'edit_app', 0.9],
    ["Don't fix it yet: why is the total wrong?", 'chat_only', 0.85],
    ["Don't change anything yet, the Greet button is broken", 'chat_only', 0.85],
    ['只诊断一下，按钮没反应', 'chat_only', 0.85],
    ['Leave the app as it is. Is the total right?', 'chat_only', 0.85],
    ['Leave the list as it is, just make the button green', 'edit_app', 0.6],
    ['能不能同时开三个计时器？', 'edit_app', 0.6],
    ['Put the driest plants first', 'edit_app', 0.6],
    ['Kannst du die trockensten Pflanzen nach oben setzen?', 'edit_app', 0.6],
    ['Please change the title to blue', 'edit_app', 0.78],
    ['Could you add a reset button?', 'edit_app', 0.78],
    ['How do I add a row?', 'chat_only', 0.7],
    ['Nothing happens when I press Add', 'edit_app', 0.6],
    ['When I tick something off, it should go to the end', 'edit_app', 0.6],
    ['お店ごとに並べられる？', 'edit_app', 0.6],
    ['点了保存没反应', 'edit_app', 0.6],
    ['Why does it not save?', 'chat_only', 0.7],
    ['对比 A 和 B，有什么优势', 'chat_only', 0.7],
    ['好的，开始', 'edit_app', 0.6],
    ['帮我做一个 kivoapp 记账应用', 'create_app', 0.82],
    ['kivoapp 番茄钟', 'create_app', 0.76],
    ['不要做一个 kivoapp 记账应用', 'clarify', 0.66],
    ['把标题改成蓝色？', 'edit_app', 0.72],
  ];
  for (const [text, intent, confidence] of cases) {
    const result = fallbackRouteIntent(text, history, true, 'en');
    expect(result, text).toMatchObject({ intent, confidence });
    expect(result.reply).not.toMatch(/\p{Script=Han}/u);
  }
  const withoutApp = ['好的，开始', 'kivoapp'].map((text) =>
    fallbackRouteIntent(text, history, false, 'en'),
  );
  expect(withoutApp).toMatchObject([
    { intent: 'clarify', confidence: 0.66 },
    { intent: 'clarify', confidence: 0.45 },
  ]);
});

test('a key from the environment goes only to its own provider or to loopback', () => {
  const env = {
    ANTHROPIC_API_KEY: 'a',
    KIVOSTRELL_MODEL_API_KEY: 'k',
    KIVOSTRELL_MODEL_BASE_URL: 'https://gateway.example/v1',
  };
  const cases: [Record<string, string>, string][] = [
    [{}, 'a'],
    [{ baseUrl: 'https://gateway.example/v1' }, 'k'],
    [{ baseUrl: 'https://gateway.example', endpointPath: 'https://example.org/messages' }, ''],
    [{ protocol: 'openai-chat' }, ''],
    [{ protocol: 'openai-chat', baseUrl: 'http://127.0.0.1:1' }, 'a'],
    [{ baseUrl: 'https://anthropic.com.example.org' }, ''],
    [{ endpointPath: 'https://example.org/messages' }, ''],
  ];
  for (const [body, key] of cases) {
    expect(chooseApiKey(readRequestRoute(body), env), JSON.stringify(body)).toBe(key);
  }
});
