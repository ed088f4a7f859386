import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { deliverArguments, prepareArguments } from '../../contracts/authoring/commands.ts';
import { LEDGER_GATES } from '../../contracts/authoring/delivery-ledger.ts';
import { parseEventJsonl } from '../../contracts/authoring/workflow-events.ts';
import { WORKSPACE_FILES } from '../../contracts/authoring/workspace.ts';
import { callBridge } from '../../contracts/cli-bridge/client.ts';
import { openDesktop } from '../desktop-driver.ts';
import { dataOf, kivoappEnv, kivoappScript, runKivoapp, startKivoapp } from '../kivoapp.ts';

let desktop: Awaited<ReturnType<typeof openDesktop>>;
beforeAll(async () => {
  desktop = await openDesktop({ env: { KIVOSTRELL_NATIVE_RUNTIME_SCREENSHOT: '1' } });
});
afterAll(() => desktop?.close());

const branchFirst = { KIVOSTRELL_SDK_CREATE_BRANCH_FIRST: '1' };
const kivoapp = (...args: string[]) => runKivoapp(desktop.home, args);
const json = async (...args: string[]) => dataOf(await kivoapp(...args, '--json'));
const pageOf = (dir: string) => readFileSync(join(dir, 'index.html'), 'utf8');

function write(path: string, content: string): string {
  writeFileSync(path, content);
  return path;
}

const writePage = (dir: string, text: string, script = '') =>
  write(
    join(dir, 'index.html'),
    `<!doctype html><html><body><h1>${text}</h1><button onclick="this.textContent='Clicked'">Go</button><script>${script}</script></body></html>`,
  );

async function deliverNewApp(name: string, script?: string) {
  const dir = join(desktop.home, name);
  await json('create', 'prepare', '--app-id', name, '--dir', dir);
  writePage(dir, `Hello ${name}`, script);
  return { dir, ...(await json('deliver', '--dir', dir)) };
}

async function describeApp(appId: string) {
  const discoveryPath = kivoappEnv(desktop.home).KIVOSTRELL_DISCOVERY_PATH;
  const result = await callBridge('appInfo', { appId, discoveryPath });
  if (!result.ok) throw new Error(result.error);
  return result.json;
}

test('a developer prepares, delivers, updates and debugs an app', async () => {
  const { dir, appId, installed } = await deliverNewApp('notes');
  expect({ appId, installed }).toEqual({
    appId: 'app.local.notes',
    installed: { rev: 1, installMode: 'main' },
  });
  const newApp = desktop.shell.locator('[aria-current]', { hasText: 'New app' });
  await newApp.waitFor();

  writePage(dir, 'Second');
  expect(await json('deliver', '--dir', dir)).toMatchObject({ op: 'update' });
  writePage(dir, 'Third', 'window.pour = () => { throw new Error("spout") }');
  expect(await kivoapp('update', dir, '--if-match', 'rev:1')).toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^Error \[E_REV_MISMATCH\]: .*--if-match rev:2.*\n$/),
  });
  expect((await kivoapp('install', dir)).stderr).toMatch(/E_CONFLICT.*kivoapp update/);
  const newDir = join(desktop.home, 'never-installed');
  await json('create', 'prepare', '--app-id', 'never-installed', '--dir', newDir);
  expect((await kivoapp('update', newDir)).stderr).toMatch(/E_NOT_INSTALLED.*kivoapp install/);
  // The app was delivered to another desktop before.
  const { eventsPath, runId } = JSON.parse(
    readFileSync(join(newDir, WORKSPACE_FILES.lock), 'utf8'),
  );
  write(join(dirname(eventsPath), `${runId}.baseline`), 'its state there');
  expect((await kivoapp('deliver', '--dir', newDir)).stderr).toMatch(/or create the app/);
  await json('create', 'prepare', '--dir', newDir);
  expect(await json('deliver', '--dir', newDir, '--no-open')).toMatchObject({ op: 'create' });
  expect(await json('update', dir, '--if-match', 'rev:2')).toMatchObject({ rev: 3 });

  const script = join(desktop.home, 'probe.js');
  const probe = async (body: string) => (await json('probe', appId, write(script, body))).value;
  await expect
    .poll(() => probe('return { heading: document.querySelector("h1").textContent } // end'))
    .toBe('{"heading":"Third"}');

  const follower = startKivoapp(desktop.home, ['logs', appId, '--follow']);
  onTestFinished(() => void follower.child.kill());
  await expect.poll(() => follower.output.stderr).toContain('Following');
  await probe('setTimeout(() => { throw new Error("kettle \\u001b[2Jbroke") })');
  await expect.poll(() => follower.output.stdout).toMatch(/runtime-error .*kettle.*broke/);
  expect(follower.output.stdout).not.toContain('\u001b');
  const { entries } = await json('logs', appId, '--type', 'runtime-errors', '--tail', '5');
  expect(JSON.stringify(entries)).toContain('kettle');
  expect((await kivoapp('logs', appId)).stdout).toMatch(/ runtime-errors Uncaught Error: kettle/);
  expect((await kivoapp('logs', 'ntoes')).stderr).toContain('E_NOT_INSTALLED');
  expect((await kivoapp('inspect', 'ntoes')).stderr).toContain('E_NOT_INSTALLED');

  const inWorkspace = { KIVOSTRELL_AUTHORING_CWD: dir };
  const inspected = dataOf(
    await runKivoapp(desktop.home, ['inspect', '--dom', '--json'], inWorkspace),
  );
  expect(inspected).toMatchObject({ visibleText: expect.stringContaining('Third'), tree: {} });
  expect(JSON.stringify(inspected.errors)).toContain('kettle');
  expect(inspected.note).toBeUndefined();
  const body = (options: object) => write(join(desktop.home, 'body.json'), JSON.stringify(options));
  const failed = await kivoapp('check', appId, '--body', body({}), '--json');
  expect(failed.stderr).toMatch(/^Error \[RENDER_SCRIPT_ERROR\]: .*kettle/);
  expect(JSON.parse(failed.stdout)).toMatchObject({ ok: false, data: { failedAtStep: 0 } });
  const reloaded = body({ baseline: 'clean' });
  expect(await json('check', appId, '--body', reloaded)).toMatchObject({ ok: true });
  const refused = await kivoapp('inspect', appId, '--body', body({ scopes: ['moon'] }));
  expect(refused).toMatchObject({ code: 1, stderr: expect.stringContaining('SCOPE_UNKNOWN') });

  await probe('setTimeout(pour)');
  const findSpout = async () => {
    const logs = JSON.stringify(await json('logs', appId, '--type', 'runtime-errors'));
    const [, column] = /spout.*?"col":(\d+)/.exec(logs) ?? [];
    return column && pageOf(dir).slice(Number(column) - 1, Number(column) + 8);
  };
  await expect.poll(findSpout).toBe('new Error');

  // As after an edit in the background, while the user goes on with the stable copy.
  const editDir = `${(await describeApp(appId)).editDir}`;
  writePage(editDir, 'Unmerged');
  expect(await json('inspect', appId)).toMatchObject({
    note: expect.stringMatching(/^This is the stable copy.*lacks the latest changes/),
    visibleText: expect.stringContaining('Third'),
  });

  // Found before an agent works on what could not be delivered.
  mkdirSync(join(editDir, 'many'));
  for (let number = 0; number < 20_000; number++) write(join(editDir, 'many', `${number}`), '');
  const copy = join(desktop.home, 'copy');
  const prepare = ['edit', 'prepare', '--app-id', appId, '--dir', copy];
  const tooMany = await runKivoapp(desktop.home, prepare, branchFirst);
  expect(tooMany.stderr).toMatch(/E_VALIDATION.*too many files/);
  rmSync(join(editDir, 'many'), { recursive: true });
});

test("an authoring run delivers to the branch, and never overwrites somebody else's work", async () => {
  const ids = { appId: 'APP-P110', dir: join(desktop.home, 'draft'), runId: 'create-run-1' };
  const asServer = (args: string[]) => runKivoapp(desktop.home, args, branchFirst);
  const prepared = await asServer(prepareArguments('create', ids));

  writePage(ids.dir, 'Misspelt', 'renderList()');
  const misspelt = await asServer(deliverArguments('create', ids));
  expect(misspelt.stderr).toMatch(/renderList is not defined at index\.html:\d+\. Declare it/);
  writePage(ids.dir, 'Broken', 'window.renderList()');
  const refused = await asServer(deliverArguments('create', ids));
  expect(refused.stderr).toMatch(
    /pre-install runtime_probe failed: .*renderList is not a function/,
  );
  expect(parseEventJsonl(refused.stdout).at(-1)).toMatchObject({ type: 'terminate', ok: false });
  writePage(ids.dir, 'First');
  const checked = await asServer(deliverArguments('create', ids, true));
  expect(await describeApp('app.local.app-p110')).toMatchObject({ installed: false });

  mkdirSync(join(ids.dir, '.uploads'));
  write(join(ids.dir, '.uploads', 'private.txt'), 'private');
  const delivered = await asServer(deliverArguments('create', ids));
  expect(delivered.stderr).toBe('');
  const gates = parseEventJsonl(delivered.stdout).filter(({ type }) => type === 'gate');
  expect(gates.map(({ gate, state }) => [gate, state])).toEqual(
    LEDGER_GATES.map((gate) => [gate, 'passed']),
  );
  const events = [prepared, misspelt, refused, checked, delivered].flatMap(({ stdout }) =>
    parseEventJsonl(stdout),
  );
  expect(events.map(({ seq }) => seq)).toEqual(events.map((_, index) => index + 1));
  const { hasMain, editDir } = await describeApp('app.local.app-p110');
  expect(hasMain).toBe(false);
  expect(existsSync(join(`${editDir}`, '.uploads'))).toBe(false);
  expect((await asServer(prepareArguments('create', ids))).stderr).toContain('E_CONFLICT');

  // A new run starts from the installed copy, unless it is to go on with the last one's changes.
  const unfinishedWork = ({ stdout }: { stdout: string }) =>
    parseEventJsonl(stdout).find(({ kind }) => kind === 'unfinished_work');
  writePage(ids.dir, 'Leftover');
  const continuation = prepareArguments('update', { ...ids, runId: 'edit-run-1' });
  expect(unfinishedWork(await asServer(continuation))).toMatchObject({ action: 'kept' });
  expect(pageOf(ids.dir)).toContain('Leftover');
  const edit = { ...ids, runId: 'edit-run-2' };
  const afresh = prepareArguments('update', edit).filter((one) => one !== '--keep-unfinished');
  const replaced = unfinishedWork(await asServer(afresh));
  expect(pageOf(`${replaced?.replacedDir}`)).toContain('Leftover');
  expect(pageOf(ids.dir)).toContain('First');
  // The same run keeps what it has written.
  writePage(ids.dir, 'Edited');
  await asServer(prepareArguments('update', edit));
  expect((await asServer(deliverArguments('update', edit))).stderr).toBe('');
  expect(pageOf(`${editDir}`)).toContain('Edited');

  writePage(`${editDir}`, 'By the main chat');
  expect((await asServer(deliverArguments('update', edit))).stderr).toContain('E_REV_MISMATCH');
  expect(pageOf(`${editDir}`)).toContain('By the main chat');
  // What was delivered is not unfinished; only the app's newer files are missing.
  expect(unfinishedWork(await asServer(prepareArguments('update', edit)))).toBeUndefined();
  expect(pageOf(ids.dir)).toContain('By the main chat');
  expect((await asServer(deliverArguments('update', edit))).stderr).toBe('');

  // Stopped during its delivery, which the desktop completed all the same.
  for (const dir of [ids.dir, `${editDir}`]) writePage(dir, 'Stopped');
  const next = { ...ids, runId: 'edit-run-3' };
  expect(unfinishedWork(await asServer(prepareArguments('update', next)))).toBeUndefined();
  expect(pageOf(ids.dir)).toContain('Stopped');
});

test('a working page that misses the first time limit of a probe gets more time', async () => {
  const dir = join(desktop.home, 'slow');
  await json('create', 'prepare', '--app-id', 'slow', '--dir', dir);
  const work = (ms: number) => `const end = Date.now() + ${ms}; while (Date.now() < end);`;
  writePage(dir, 'Slow', work(3500));
  const { code, stderr } = await kivoapp('deliver', '--dir', dir, '--dry-run');
  expect(code, stderr).toBe(0);
  // The installed page has loaded, but does not answer yet.
  writePage(dir, 'Busy', `onload = () => setTimeout(() => { ${work(5000)} });`);
  const delivery = await kivoapp('deliver', '--dir', dir);
  expect(delivery.code, delivery.stderr).toBe(0);
});

test('the official MCP client lists and calls the tools', async () => {
  const { dir, appId } = await deliverNewApp('tools');
  writePage(dir, 'Not delivered yet');
  mkdirSync(join(desktop.home, 'plans'));
  write(join(desktop.home, 'plans', 'plan-1.json'), '{"todos":[{"id":"todo-1"}]}');
  const client = new Client({ name: 'test', version: '1' });
  onTestFinished(() => client.close());
  const env = {
    ...kivoappEnv(desktop.home),
    KIVOSTRELL_TARGET_APP_ID: appId,
    KIVOSTRELL_AUTHORING_CWD: dir,
    KIVOSTRELL_AUTHORING_PLAN_ROOT: desktop.home,
    KIVOSTRELL_AUTHORING_PLAN_ID: 'plan-1',
  };
  await client.connect(
    new StdioClientTransport({ command: process.execPath, args: [kivoappScript, 'mcp'], env }),
  );

  const click = [
    { type: 'click', selector: 'button' },
    { type: 'waitFor', textIncludes: 'Clicked' },
  ];
  const cases: [tool: string, input: Record<string, unknown>, isError: boolean, text: RegExp][] = [
    ['fetch_url', { url: 'http://127.0.0.1:9/' }, true, /127\.0\.0\.1/],
    ['web_extract', { url: 'file:///etc/passwd' }, true, /file|http/],
    ['web_search', { query: 'tea' }, true, /no web search provider/],
    ['sandbox_snapshot', {}, false, /Not delivered yet/],
    ['runtime_snapshot', { includeScreenshot: true }, false, /Hello tools.*"type":"image"/],
    ['sandbox_interact', { steps: click }, false, /Clicked/],
    ['sandbox_interact', { steps: [{ type: 'click', selector: '#none' }] }, true, /results/],
    ['authoring_todo_update', { todoId: 'todo-1', status: 'completed' }, false, /completed/],
    ['authoring_todo_update', { todoId: 'todo-9', status: 'completed' }, true, /todo-1/],
  ];
  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toEqual([...new Set(cases.map(([name]) => name))]);
  for (const [name, input, isError, text] of cases) {
    const result = await client.callTool({ name, arguments: input });
    expect(JSON.stringify(result.content), name).toMatch(text);
    expect(result.isError ?? false, name).toBe(isError);
  }
});
