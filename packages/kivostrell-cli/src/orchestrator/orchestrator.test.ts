import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { builtInProgram } from '@kivostrell/coding-agent/client';
import { routeEnv } from '@kivostrell/coding-agent/route';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import {
  type AuthoringRunRequest,
  authoringRunArguments,
} from '../../../../contracts/authoring/commands.ts';
import { parseOrchestratorLine } from '../../../../contracts/authoring/orchestrator-events.ts';
import {
  dataOf,
  kivoappEnv,
  kivoappScript,
  runKivoapp,
  startKivoapp,
} from '../../../../testing/kivoapp.ts';
import type { ModelTurn } from '../../../../testing/model-protocols/turn.ts';
import { startModelServer } from '../../../../testing/model-server.ts';
import { PromptCache } from '../../../../testing/prompt-cache.ts';

const apiKey = 'sk-test-0123456789abcdef';
const appId = 'app.local.timer';
const outside = { KIVO_AGENT: 'outside', KIVO_CLAUDE_CODE_EXECUTABLE: builtInProgram };
let home: string;
let dir: string;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'kivoapp-'));
  dir = join(home, 'timer');
  await runKivoapp(home, ['create', 'prepare', '--app-id', appId, '--dir', dir]);
});

const call = (name: string, input: Record<string, unknown>) => ({ name, input });
const write = (file_path: string, content: string) => call('Write', { file_path, content });
const eventsOf = (stderr: string) =>
  stderr
    .split('\n')
    .flatMap((line) => parseOrchestratorLine(line) ?? [])
    // They depend on how fast the machine is.
    .filter(({ kind }) => kind !== 'model_status');

async function setUp(
  turns: Parameters<typeof startModelServer>[0]['turns'],
  request: Partial<AuthoringRunRequest> = {},
) {
  const model = await startModelServer({ turns });
  onTestFinished(() => model.close());
  const goalFile = join(home, 'goal.txt');
  writeFileSync(goalFile, '- A tea timer');
  const args = authoringRunArguments({
    mode: 'create',
    appId,
    dir,
    runId: 'run-1',
    goalFile,
    ...request,
  });
  const route = routeEnv({
    model: 'scripted',
    apiKey,
    baseUrl: model.url,
    protocol: 'openai-chat',
  });
  const sent = (index: number) => JSON.stringify(model.requests.at(index)?.body.messages);
  return { model, args, route, sent };
}

async function run(turns: ModelTurn[], request?: Partial<AuthoringRunRequest>, env = {}) {
  const { args, route, ...rest } = await setUp(turns, request);
  const ended = await runKivoapp(home, args, { ...route, ...env });
  return { ...rest, ended, events: eventsOf(ended.stderr) };
}

describe.each([
  ['the built-in agent', { KIVO_AGENT: 'own' }],
  ['an outside agent', outside],
])('with %s', (_name, env) => {
  test('a small job takes two model calls and is narrated truthfully', async () => {
    const tools = [write('index.html', '<h1>茶</h1>'), write('../escape.txt', 'x')];
    const { ended, events, model, sent } = await run(
      [{ text: '好的。', tools }, { text: 'Ready.' }],
      {},
      env,
    );

    expect(dataOf(ended)).toEqual({
      outcome: 'changed',
      report: 'Ready.',
      filesChanged: ['index.html'],
      interjections: 0,
      problems: [],
    });
    expect(events).toMatchObject([
      { kind: 'subagent_spawned' },
      { kind: 'leader_text', text: '好的。\n' },
      { kind: 'subagent_tool', summary: { title: 'Created index.html', detail: '+1' } },
      { kind: 'subagent_tool', summary: { title: '⚠️ Creating ../escape.txt failed' } },
      { kind: 'leader_text', text: 'Ready.\n' },
      { kind: 'usage', result: { num_turns: 2, usage: { output_tokens: expect.any(Number) } } },
      { kind: 'task_update', state: 'completed', summary: 'Created index.html' },
      { kind: 'final', report: 'Ready.' },
    ]);
    expect(model.requests).toHaveLength(2);
    expect(sent(0)).toMatch(
      /The rules for apps.*in doubt, it is English.*A tea timer.*has not been written yet/,
    );
    expect(ended.stdout + ended.stderr).not.toContain(apiKey);
  });

  test('an interjection joins the conversation and is counted', async () => {
    const { args, route, sent } = await setUp(({ body }, index) => {
      if (JSON.stringify(body).includes('Make it green')) return { text: 'Green.' };
      return index === 0 ? { tools: [write('index.html', '<h1>Tea</h1>')] } : { text: 'Ready.' };
    });
    const { child, ended } = startKivoapp(home, args, { ...route, ...env });
    child.stdin.write('not JSON\n{"text":"Make it green","kind":"interjection"}\n');
    expect(dataOf(await ended)).toMatchObject({ interjections: 1, report: 'Green.' });
    expect(sent(-1)).toContain('Make it green');
  });

  test.each(['SIGTERM to the tool', 'SIGKILL to its parent'])('%s ends the agent', async (stop) => {
    const { args, route, model } = await setUp([{ end: 'stall' }]);
    const relay = `const tool = child_process.spawn(process.execPath, process.argv.slice(1));
      process.on('SIGTERM', () => tool.kill());`;
    const parent = spawn(process.execPath, ['-e', relay, kivoappScript, ...args], {
      env: { ...kivoappEnv(home), ...route, ...env },
    });
    onTestFinished(() => void parent.kill('SIGKILL'));
    await expect.poll(() => model.requests.length).toBe(1);
    const lock = join(home, '.kivostrell', 'events', appId, 'director.lock');
    expect(existsSync(lock)).toBe(true);

    parent.kill(stop.startsWith('SIGTERM') ? 'SIGTERM' : 'SIGKILL');
    await model.requests[0]?.closed;
    await expect.poll(() => existsSync(lock)).toBe(false);
  });
});

test('an edit finds the guides in the cache of the creation, whatever else it may read', async () => {
  const cache = new PromptCache();
  const shares: number[] = [];
  const source = mkdtempSync(join(tmpdir(), 'source-'));
  for (const request of [{}, { mode: 'edit', sourceRefs: [source] }] as const) {
    const { args, route, model } = await setUp([{ text: 'Nothing to do.' }], request);
    const anthropic = route.KIVO_AGENT_ROUTE.replace('openai-chat', 'anthropic');
    await runKivoapp(home, args, { KIVO_AGENT_ROUTE: anthropic });
    const { sentTokens, billedTokens } = cache;
    cache.take(model.requests[0]?.body);
    shares.push((cache.billedTokens - billedTokens) / (cache.sentTokens - sentTokens));
    expect(JSON.stringify(model.requests[0]?.body)).toContain('rules --calls GROUP');
  }
  expect(shares[0]).toBe(1);
  expect(shares[1]).toBeLessThan(0.2);
});

test('syntax and manifest errors go back to the model, twice at most', async () => {
  const manifest = JSON.parse(readFileSync(join(dir, 'manifest.json'), 'utf8'));
  const { ended, model, sent } = await run(
    [
      {
        tools: [
          write('code/app.js', 'let x = ('),
          write('manifest.json', JSON.stringify({ ...manifest, color: 7 })),
        ],
      },
      { text: 'Ready.' },
      { tools: [write('code/app.js', 'let x = 1;')] },
      { text: 'Fixed.' },
      { text: 'Really fixed.' },
    ],
    { kind: 'fix' },
    { KIVOSTRELL_LOCALE: 'zh' },
  );
  expect(sent(0)).toContain('if in doubt, it is Simplified Chinese');
  expect(sent(2)).toMatch(/code\/app.js:1 .*color must be a string/);
  expect(model.requests).toHaveLength(5);
  expect(dataOf(ended).problems).toEqual(['color must be a string if present']);
});

test('an edit changes a file only after the agent has named the wish for it', async () => {
  const page = write('index.html', '<h1>Tea</h1>');
  const goalFile = join(home, 'message.txt');
  writeFileSync(goalFile, 'Ändere nichts. Wozu dient der Knopf?');
  const tools = [page, call('Bash', { command: 'rm index.html' })];
  const answered = await run([{ tools }, { text: 'Er zählt.' }], { mode: 'edit', goalFile });
  expect(dataOf(answered.ended)).toMatchObject({ outcome: 'answered', filesChanged: [] });
  expect(answered.sent(1)).toMatch(/files are closed.*files are closed/);

  const wish = call('BeginChanges', { wish: 'Er soll grün sein' });
  const changed = await run([{ tools: [wish, page] }, { text: 'Er ist grün.' }], { mode: 'edit' });
  expect(dataOf(changed.ended)).toMatchObject({ outcome: 'changed', filesChanged: ['index.html'] });
  expect(changed.model.requests).toHaveLength(2);
});

test('a run without a change ends well, and says what happened', async () => {
  const begin = { tools: [call('BeginChanges', { wish: 'Make it blue' })] };
  const claimed = await run([begin, { text: 'All done!' }], { mode: 'edit' });
  expect(dataOf(claimed.ended)).toMatchObject({
    outcome: 'unchanged',
    report: 'No file was changed.\n\nAll done!',
  });
  const card = '```card:ask\n{"title":"Which tea?"}\n```';
  const asked = await run([{ text: card }], { mode: 'edit' });
  expect(dataOf(asked.ended)).toMatchObject({ outcome: 'asked', report: card });
  expect(asked.events).toContainEqual({ kind: 'leader_text', text: `${card}\n` });
});

test('a spec run plans before it builds, and may read the attached file', async () => {
  const note = join(home, 'note.txt');
  writeFileSync(note, 'Oolong: 4 minutes');
  const { ended, sent } = await run(
    [
      { tools: [call('Read', { file_path: note }), write('spec/tasks.md', '1. Page')] },
      { text: 'Planned.' },
      { tools: [write('index.html', '<h1>Tea</h1>')] },
      { text: 'Built.' },
    ],
    { kind: 'spec', sourceRefs: [note] },
  );
  expect(sent(2)).toMatch(/Oolong.*Now carry out spec\/tasks.md/);
  expect(dataOf(ended)).toMatchObject({ report: 'Built.', filesChanged: ['index.html'] });
});

test('a refusing provider or a missing agent fails the run with an error event', async () => {
  const cases = [
    [{}, /./],
    [{ ...outside, KIVO_CLAUDE_CODE_EXECUTABLE: join(home, 'no-agent') }, /ended early.*ENOENT/],
  ] as const;
  for (const [env, message] of cases) {
    const { ended, events } = await run([{ status: 401, error: `Bad key ${apiKey}` }], {}, env);
    expect(ended.code).toBe(1);
    expect(events.at(-1)).toMatchObject({ kind: 'error', message: expect.stringMatching(message) });
    expect(ended.stdout + ended.stderr).not.toContain(apiKey);
  }
});
