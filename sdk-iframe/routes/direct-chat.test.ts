// Direct chats against the real server and agent program, with a scripted model.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { builtInProgram } from '@kivostrell/coding-agent/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MODEL_KEY, runRequest } from '../../testing/authoring-script.ts';
import { collectRunEvents, startAuthoringServer } from '../../testing/authoring-server.ts';
import { type ModelTurn, startModelServer } from '../../testing/model-server.ts';

const appId = 'app.local.notes';
const outside = (path: string) => ({ KIVO_AGENT: 'outside', KIVO_CLAUDE_CODE_EXECUTABLE: path });

async function setUp(turns: ModelTurn[], env: Record<string, string> = {}, home?: string) {
  const server = await startAuthoringServer({ env, home });
  const model = await startModelServer({
    apiKey: MODEL_KEY,
    slices: 'events',
    turns: () => turns.shift() ?? { end: 'stall' },
  });
  onTestFinished(model.close);
  const branch = join(server.config.appDataRoot, appId, 'branch');
  mkdirSync(branch, { recursive: true });
  writeFileSync(join(branch, 'index.html'), 'old');
  const post = (runId: string | undefined, fields: object = {}) =>
    server.post('/api/cli-chat', { ...runRequest(model, { appId }), runId, ...fields });
  const turn = async (runId: string, fields?: object) =>
    collectRunEvents(await post(runId, fields));
  const abort = async (runId: string) => (await server.post(`/api/cli-chat/${runId}/abort`)).json();
  const spawns = () => server.output().match(/\[cli-chat\] spawn/g)?.length;
  const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body);
  return { server, model, branch, post, turn, abort, spawns, lastRequest };
}

test.each([
  ['the built-in agent', {}],
  ['an outside agent behind the proxy', outside(builtInProgram)],
])('%s keeps its process and conversation between turns', async (_, env) => {
  const read: ModelTurn = { tools: [{ name: 'Read', input: { file_path: 'index.html' } }] };
  const input = { file_path: 'index.html', old_string: 'old', new_string: '<h1>new</h1>' };
  const edit: ModelTurn = { tools: [{ name: 'Edit', input }] };
  const script = [read, edit, { text: 'All done.' }, { text: 'Second' }];
  const { server, model, branch, post, turn, abort, spawns, lastRequest } = await setUp(
    script,
    env,
  );

  const first = await turn('r1', { prompt: 'Remember the walrus' });
  expect(first.filter(({ event }) => /tool|done/.test(event)).slice(2)).toMatchObject([
    { event: 'cli_tool_use', data: { name: 'Edit', input: { file_path: 'index.html' } } },
    { event: 'cli_tool_result', data: { isError: false } },
    { event: 'cli_done', data: { isError: false, resultText: 'All done.' } },
  ]);
  expect(first[0]?.event).toBe('KIVO_AGENT' in env ? 'health_event' : 'cli_session');
  expect(readFileSync(join(branch, 'index.html'), 'utf8')).toBe('<h1>new</h1>');
  expect(await turn('r1')).toEqual(first);

  const unnumbered = await (await post(undefined)).text();
  expect(unnumbered).toMatch(/^: connected\n\n.*"runId":null.*"resultText":"Second"/s);
  expect(lastRequest()).toContain('walrus');

  // A request that meets a running turn changes nothing.
  const stalled = turn('r2');
  await vi.waitUntil(() => model.requests.length === 5);
  const refusal = await post('r3', { locale: 'en' });
  expect([refusal.status, await refusal.text()]).toEqual([
    409,
    expect.stringContaining('still working'),
  ]);
  expect(existsSync(join(server.config.runStoreRoot, 'runs', 'r3.json'))).toBe(false);
  const meta = readFileSync(join(server.config.stagingRoot, appId, '.run-meta.json'), 'utf8');
  expect(JSON.parse(meta).runId).toBe('r2');
  expect([await abort('r3'), await abort('r2')]).toMatchObject([
    { aborted: false },
    { aborted: true },
  ]);
  expect((await stalled).at(-1)).toMatchObject({ event: 'cli_done', data: { isError: true } });
  expect(spawns()).toBe(1);

  // The next server resumes the conversation, unless the model has changed.
  await server.stop();
  script.push({ text: 'Resumed' }, { text: 'Afresh' });
  const next = await setUp([], env, server.home);
  await next.turn('r4', { baseUrl: model.url });
  expect(lastRequest()).toContain('walrus');
  await next.turn('r5', { baseUrl: model.url, model: 'another-model' });
  expect(lastRequest()).not.toContain('walrus');
});

test('a chat whose workspace could not be prepared is refused with the reason', async () => {
  const tool = join(mkdtempSync(join(tmpdir(), 'tool-')), 'tool.cjs');
  writeFileSync(tool, "console.error('Error [E_IO]: disk full'); process.exitCode = 1;");
  const { post } = await setUp([], { KIVOSTRELL_CLI: tool });
  const refusal = await post('r1', { appId: 'app.local.new' });
  expect([refusal.status, await refusal.json()]).toEqual([
    500,
    {
      error: 'Error [E_IO]: disk full',
      reason: 'host_preflight_prepare_failed',
      lockWaitMs: expect.any(Number),
    },
  ]);
});

test('an agent that dies or ignores an interrupt ends its turn, also on a full disk', async () => {
  const program = join(mkdtempSync(join(tmpdir(), 'agent-')), 'agent.mjs');
  writeFileSync(
    program,
    `process.stdin.on('data', (line) => {
      const model = process.env.ANTHROPIC_API_KEY ? 'with key' : 'without key';
      console.log('no JSON\\nnull\\n' + JSON.stringify({ type: 'system', subtype: 'init', session_id: 's', model }));
      if (!String(line).includes('die')) return;
      for (let number = 1; number <= 12; number++) console.error('line ' + number);
      process.exit(1);
    });`,
  );
  const env = { ...outside(program), ANTHROPIC_AUTH_TOKEN: 'sk-from-the-environment' };
  const { server, post, turn, abort } = await setUp([], env);
  // No run record can be written below a file.
  writeFileSync(server.config.runStoreRoot, '');

  const died = await turn('r1', { prompt: 'die', apiKey: '', baseUrl: 'https://gateway.example' });
  expect(died).toMatchObject([
    { data: { model: 'without key' } },
    { event: 'error', data: { message: expect.stringMatching(/（code 1）：\nline 3\n/) } },
  ]);

  const deaf = await post('r2', { apiKey: '', baseUrl: '' });
  await abort('r2');
  const events = await collectRunEvents(deaf);
  expect([events[0], events.at(-1)]).toMatchObject([
    { data: { model: 'with key' } },
    { event: 'aborted', data: { reason: 'interrupted' } },
  ]);

  for (const fields of [{ prompt: ' ' }, { runId: '../x' }, { appId: '.history' }]) {
    expect((await post('r3', fields)).status).toBe(400);
  }
});
