// The agent's probe, on apps in a real desktop. Only the model is scripted.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildColorSampleScript } from '../../contracts/probe/color-sample.ts';
import { openApp, writeApp } from '../app-views.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';
import { typeInto } from '../typing.ts';

const appId = 'app.local.ledger';
const turns: ModelTurn[] = [];
let model: ModelServer;
let desktop: OpenDesktop;

const html = `<!doctype html><style>* { color: rgb(1, 2, 3) }</style><h1>Ledger</h1><input id="name"><p id="log"></p>
<button id="wreck">Wreck</button><button id="ask">Ask</button><button id="hang">Hang</button>
<button id="fail">Fail</button><div style="height: 3000px"></div>
<script>
  const $ = (selector) => document.querySelector(selector);
  const { db, storage } = kivostrell;
  $('#name').oninput = ({ target }) => { $('#log').textContent = target.value; };
  $('#ask').onclick = () => { $('#log').textContent = confirm('Sure?'); open('https://example.com'); };
  $('#hang').onclick = () => { for (;;); };
  $('#fail').onclick = () => { console.warn('careful', { n: 1 }); throw new Error('boom'); };
  $('#wreck').onclick = async () => {
    $('#name').value = '';
    localStorage.clear();
    localStorage.added = 'probe';
    await storage.set('kept', 'overwritten');
    await db.exec('DELETE FROM parents WHERE id > 1');
    await db.exec('CREATE TABLE IF NOT EXISTS added (n)');
    setTimeout(() => storage.set('late', true), 200);
    onpagehide = () => { localStorage.setItem('onUnload', 'probe'); storage.set('onUnload', true); };
  };
  async function seed() {
    for (let n = 0; n < 300; n++) localStorage['key' + n] = 'x'.repeat(2000);
    await storage.set('kept', { list: [1, 2] });
    await db.exec('CREATE TABLE parents (id INTEGER PRIMARY KEY, data BLOB)');
    await db.exec('CREATE TABLE children (parent REFERENCES parents ON DELETE CASCADE)');
    await db.exec('WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 700) INSERT INTO parents SELECT i, randomblob(4) FROM n');
    await db.exec('INSERT INTO children SELECT id FROM parents');
  }
  const dump = async () => ({
    local: { ...localStorage },
    values: [(await storage.list()).keys, await storage.get('kept')],
    tables: await db.query('SELECT name FROM sqlite_master'),
    rows: await db.query('SELECT id, hex(data) FROM parents JOIN children ON parent = id'),
  });
</script>`;

beforeAll(async () => {
  model = await startModelServer({ turns: () => turns.shift() ?? { status: 400 } });
  desktop = await openScriptedChat(model);
  writeApp(desktop, appId, { 'index.html': html }, { capabilities: ['storage', 'database'] });
});
afterAll(async () => {
  await desktop?.close();
  await model?.close();
});

// biome-ignore lint/suspicious/noExplicitAny: each action has its own result
const probe = (request: object, id = appId): Promise<any> =>
  desktop.call('appProbeRun', id, request);
const evaluate = async (code: string, timeoutMs = 30_000) =>
  (await probe({ action: 'script', code, timeoutMs })).value;
const click = (selector: string) => ({ type: 'click', selector });
const readLog = { type: 'readText', selector: '#log' };
const runSteps = async (steps: object[], options = {}) =>
  (await probe({ action: 'interaction-batch', features: [{ name: 'test', steps }], ...options }))
    .features[0];
const lastRequest = () => JSON.stringify(model.requests.at(-1));

test('the agent operates an app that nobody has opened, and then sees what its steps did', async () => {
  const features = [
    { name: 'typing', steps: [{ type: 'input', selector: '#name', value: 'Ada' }] },
  ];
  const probeLog = { action: 'query', request: { selectors: ['#log'] } };
  const use = (input: object) => ({
    tools: [{ name: 'probe_app', input: { app_id: appId, ...input } }],
  });
  turns.push(use({ action: 'interaction-batch', request: { features } }), use(probeLog), {
    text: 'All good.',
  });
  await say(desktop.shell, 'Try the ledger');
  await desktop.shell.getByText('All good.').waitFor();
  expect(lastRequest()).toMatch(/#log.{1,30}found.{1,30}text.{1,9}Ada/);
});

test('screenshots are PNGs of at most 1280 × 960, also of a hidden app', async () => {
  const measure = async () => {
    const png = Buffer.from((await probe({ action: 'screenshot' })).base64Png, 'base64');
    return [png.toString('latin1', 1, 4), png.readUInt32BE(16), png.readUInt32BE(20)];
  };
  expect(await measure()).toEqual(['PNG', 1024, 768]);
  await openApp(desktop, appId, { x: 0, y: 0, width: 1600, height: 500 });
  await expect.poll(measure).toEqual(['PNG', 1280, 400]);
});

test('steps report one by one; a dialog, an error and an endless loop stop none that follow', async () => {
  const steps = [
    { type: 'click' },
    click('#none'),
    click('#ask'),
    click('#fail'),
    click('#hang'),
    readLog,
    { type: 'scroll' },
  ];
  expect(await runSteps(steps, { snapshotAfter: { consoleErrors: true } })).toMatchObject({
    steps: [
      { success: false, error: 'click step missing selector' },
      { success: false, error: 'Element not found' },
      { success: true },
      { success: true },
      { success: false, error: expect.stringContaining('timeout') },
      { success: true, value: 'false' },
      { success: true, scrollY: 600 },
    ],
    snapshot: {
      errors: [
        { level: 'warn', message: 'careful {"n":1}' },
        { level: 'error', message: 'Uncaught Error: boom' },
      ],
    },
  });
});

test('scripts and queries report their problems in the result; bad requests fail', async () => {
  const cases = [
    ['1 + 1', '2'],
    ['let a = 1; a++', 'OK'],
    ['const a = await [1]; return a', '[1]'],
    ['return 2', '2'],
    ['missing', 'ERROR: missing is not defined'],
    ["require('fs')", 'ERROR: forbidden pattern in script'],
  ] as const;
  for (const [code, value] of cases) expect(await evaluate(code), code).toBe(value);
  expect(JSON.parse(await evaluate(`return ${buildColorSampleScript()};`))[0]).toBe('rgb(1, 2, 3)');
  expect(await evaluate('for (;;);', 100)).toBe('ERROR: timeout after 100ms');
  expect((await probe({ action: 'query', selectors: ['<<', 'h1'] })).results).toEqual([
    { selector: '<<', found: false },
    { selector: 'h1', found: true, text: 'Ledger' },
  ]);
  await expect(probe({ action: 'dance' })).rejects.toThrow('unknown action "dance"');
  await expect(probe({ action: 'interaction-batch' })).rejects.toThrow('features required');
  await expect(probe({ action: 'storage' }, 'app.local.none')).rejects.toThrow(
    'not running in an app view',
  );
});

test('on the user’s data, steps wait for what the page still draws, and enter nothing after one that fails', async () => {
  await evaluate("setTimeout(() => { $('#log').innerHTML = '<b>drawn</b>'; }, 500)");
  const steps = [click('#log b'), click('#none'), click('#fail'), readLog];
  expect((await runSteps(steps, { isolationMode: 'persistent' })).steps).toEqual([
    { success: true },
    { success: false, error: 'Element not found' },
    { success: false, error: 'Not done, because an earlier step has failed' },
    { success: true, value: 'drawn' },
  ]);
});

test("a transient batch leaves all of the user's data as it was; a persistent one only what is being typed", async () => {
  const page = await openApp(desktop, appId);
  await page.evaluate('seed()');
  const before = await page.evaluate('dump()');
  const wreck = [click('#wreck'), { type: 'wait', ms: 100 }];
  const { snapshot } = await runSteps(wreck, { snapshotAfter: { storage: true } });
  expect(snapshot.storage.localStorage).toEqual({ added: 'probe' });
  expect(await page.evaluate('dump()')).toEqual(before);

  await typeInto(page.locator('#name'), 'Half a na');
  const enter = { type: 'input', selector: '#name', value: 'Ada' };
  await runSteps([enter, ...wreck], { isolationMode: 'persistent' });
  await expect.poll(() => page.inputValue('#name')).toBe('Half a na');
  await expect
    .poll(async () => (await probe({ action: 'storage' })).sqliteRows)
    .toEqual({ parents: 1, children: 1, added: 0 });
});
