import { existsSync, mkdtempSync, readdirSync, readFileSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { callBridge } from '../../contracts/cli-bridge/client.ts';
import type { CheckOptions, CheckResult } from '../../contracts/debug/check.ts';
import type { InspectOptions, InspectResult } from '../../contracts/debug/inspect.ts';
import type {
  SimulateOptions,
  SimulateResult,
  SimulateStep,
} from '../../contracts/debug/simulate.ts';
import { openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { type ModelServer, startModelServer } from '../model-server.ts';
import { writeFiles } from '../sample-package.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';

let model: ModelServer;
let desktop: OpenDesktop;
const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
const earlierRun = (ageDays: number) => join(home, `.kivostrell/app-data/runs/run-aged-${ageDays}`);

beforeAll(async () => {
  model = await startModelServer({
    turns: [
      { tools: [{ name: 'debug_check', input: { app_id: 'app.local.broken' } }] },
      { text: 'It is broken.' },
    ],
  });
  for (const ageDays of [6, 8]) {
    writeFiles(earlierRun(ageDays), { 'baseline.json': '{}' });
    const time = new Date(Date.now() - ageDays * 86_400_000);
    utimesSync(join(earlierRun(ageDays), 'baseline.json'), time, time);
  }
  // With a locale that isn't installed, browsers look for file names in ASCII.
  desktop = await openScriptedChat(model, home, { LC_ALL: '', LANG: 'xx_XX.UTF-8' });
});

afterAll(async () => {
  await desktop.close();
  await model.close();
});

const check = (appId: string, options: CheckOptions = {}) =>
  desktop.call('debugCheck', appId, options) as Promise<CheckResult>;
const inspect = (appId: string, options: InspectOptions) =>
  desktop.call('debugInspect', appId, options) as Promise<InspectResult>;
const simulate = (appId: string, steps: SimulateStep[], options?: SimulateOptions) =>
  desktop.call('debugSimulate', appId, { steps, options }) as Promise<SimulateResult>;
const click = (selector: string): SimulateStep => ({ type: 'click', target: { selector } });
const errorsOf = ({ steps }: SimulateResult) =>
  steps.flatMap(({ error }) => error?.errorCode ?? []);
const composer = () => desktop.shell.getByRole('textbox', { name: 'Ask for an app' });

function open(appId: string, html: string) {
  writeApp(desktop, appId, { 'index.html': `<!doctype html><body>${html}`, 'Größe.txt': '' });
  return openApp(desktop, appId);
}

async function leaveComposer() {
  await desktop.shell.evaluate(() => (document.activeElement as HTMLElement).blur());
}

const FORM = `<form onsubmit="events.push('submit:' + this.note.value + ':' + this.size.value); return false">
  <input name="note" placeholder="Note" value="old"><select name="size"><option>S<option>L</select></form>
  <button onclick="events.push('click:' + event.isTrusted)" ondblclick="events.push('dblclick')">Add</button>
  <p id="from" draggable="true">Card</p><p id="to" ondragover="return false" ondrop="events.push('drop')">Bin</p>
  <input type="file" onchange="events.push('file:' + this.files[0].name)"><div style="height:3000px"></div>
  <script>events = []; onkeydown = (event) => events.push('key:' + event.key)</script>`;

const FORM_STEPS: SimulateStep[] = [
  { type: 'type', target: { selector: 'select' }, value: 'L' },
  { type: 'type', target: { text: 'Note' }, value: 'mil' },
  { type: 'keypress', key: 'k' },
  { type: 'keypress', key: 'Enter' },
  { type: 'dblclick', target: { text: 'Add' } },
  { type: 'drag', from: { selector: '#from' }, to: { selector: '#to' } },
  click('[type=file]'),
  { type: 'upload', target: { selector: '[type=file]' }, files: ['Größe.txt'] },
  { type: 'hover', target: { text: 'Add' } },
  { type: 'scroll', delta_y: 400 },
  { type: 'wait', event: 'dom_idle' },
  { type: 'assert', kind: 'enabled', selector: 'button' },
];

const formEvents = (isTrusted: boolean) => [
  'key:k',
  'key:Enter',
  'submit:milk:L',
  `click:${isTrusted}`,
  `click:${isTrusted}`,
  'dblclick',
  'drop',
  'file:Größe.txt',
];

test('a check names what is broken, and passes a working app', async () => {
  const script = 'KIVO_RENDER_SCRIPT_ERROR';
  const cases: [html: string, ruleId?: string][] = [
    ['<h1>Hi</h1>\n<script>missing()</script>', script],
    ['<h1>Hi</h1><script>let = ;</script>', script],
    ['<h1>Hi</h1><script src="gone.js"></script>', script],
    ['<h1>Hi</h1><script>Promise.reject(new Error("no"))</script>', script],
    ['<div id="root"></div><p hidden>Hi</p>', 'KIVO_RENDER_BLANK'],
    [
      '<script>setTimeout(() => document.body.append("Late"), 900); console.error("noted")</script>',
    ],
    ['<canvas></canvas>'],
  ];
  for (const [index, [html, ruleId]] of cases.entries()) {
    await open(`app.local.case${index}`, html);
    const { ok, verdicts } = await check(`app.local.case${index}`);
    expect([ok, verdicts[0]?.ruleId], html).toEqual([!ruleId, ruleId]);
  }

  const { results } = await check('app.local.case0');
  expect(results[0]?.error?.location).toEqual({ file: 'index.html', line: 2 });

  writeApp(desktop, 'app.local.case0', { 'index.html': '<h1>Fixed</h1>' });
  const fixed = await check('app.local.case0', {
    baseline: 'clean',
    actions: [
      { type: 'validate', mode: 'render' },
      { type: 'assert', kind: 'dom', params: { selector: 'h1', text: 'Fixed', visible: true } },
      { type: 'probe', kind: 'screenshot' },
      { type: 'assert', kind: 'network' },
      { type: 'assert', kind: 'dom', params: { selector: 'h1', count: 2 } },
      { type: 'probe', kind: 'script', params: { code: '1' } },
    ],
  });
  expect(fixed.results.map(({ error }) => error?.errorCode)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
    'ASSERT_DOM_FAILED',
    'FEATURE_DISABLED',
  ]);
  expect(await check('app.local.closed')).toMatchObject({
    error: { errorCode: 'IPC_APP_NOT_FOUND' },
  });
  expect(existsSync(join(desktop.userData, 'apps/app.local.closed'))).toBe(false);
});

test('an inspection reports output from the first script on, and stores what is large', async () => {
  const appId = 'app.local.inspected';
  const page = await open(
    appId,
    `<h1 id="top">Hello</h1><script>console.log('to ann@example.com', { pin: 1 });
    for (let i = 0; i < 200; i++) console.info('word '.repeat(90))</script>`,
  );
  const options: InspectOptions = { run_id: 'r1', scopes: ['console', 'context', 'baseline_diff'] };
  const { evidence } = await inspect(appId, options);
  expect(evidence).toMatchObject({
    context: { visibleText: 'Hello' },
    baseline_diff: { captured: true },
  });
  const { ref } = evidence.console as { ref: { id: string } };
  expect(await desktop.call('debugFetchRef', 'r1', ref.id, { slice: { limit: 1 } })).toMatchObject({
    data: [{ args: ['to [EMAIL_REDACTED]', '{"pin":"[SECRET_REDACTED]"}'] }],
    hasMore: true,
  });
  await page.evaluate(() => document.body.append('World'));
  expect((await inspect(appId, options)).evidence.baseline_diff).toMatchObject({
    text: { added: ['World'] },
  });
  expect(await inspect(appId, { scopes: ['dom', 'timeline'] })).toMatchObject({
    errorCode: 'HEAVY_SCOPE_LIMIT',
  });

  const discoveryPath = join(desktop.userData, 'cli-bridge.json');
  const { json } = await callBridge('debugInspect', {
    appId,
    input: { scopes: ['dom'] },
    discoveryPath,
  });
  expect(JSON.stringify(json)).toContain('{"tag":"h1","id":"top"}');
  const audit = readFileSync(join(desktop.userData, 'apps', appId, 'debug-audit.jsonl'), 'utf8');
  expect(
    audit
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line))
      .slice(2),
  ).toMatchObject([
    { caller: 'ipc', ok: false, errorCode: 'HEAVY_SCOPE_LIMIT' },
    { caller: 'http', ok: true },
  ]);
});

test('a simulation sends real input while the user is not typing', async () => {
  const page = await open('app.local.form', FORM);
  await leaveComposer();
  expect(errorsOf(await simulate('app.local.form', FORM_STEPS))).toEqual([]);
  expect(await page.evaluate('[events, scrollY]')).toEqual([formEvents(true), 400]);
});

test.each(['shown', 'hidden'])(
  'a typing user loses no key to a %s app and gets none of its keys',
  async (state) => {
    const appId = `app.local.${state}`;
    const page = await open(appId, FORM);
    if (state === 'hidden') await open('app.local.front', '<h1>Front</h1>');
    await composer().click({ position: { x: 2, y: 2 }, force: true });
    await composer().fill('');
    let isRunning = true;
    const simulation = simulate(appId, FORM_STEPS).finally(() => {
      isRunning = false;
    });
    let typed = '';
    // Keys sent to the window go to whichever of its pages has the focus, like the user's own.
    for (; isRunning; typed += 'x') await desktop.frame.keyboard.press('x');
    expect(errorsOf(await simulation)).toEqual([]);
    expect(await page.evaluate('events')).toEqual(formEvents(false));
    await expect.poll(() => composer().inputValue()).toBe(typed);
    await composer().fill('');
  },
);

test('the agent leaves an app to the user who types there', async () => {
  const page = await open('app.local.shared', '<input id="mine"><input id="its">');
  await page.locator('#mine').click();
  const type = async (count: number) => {
    for (let index = 0; index < count; index++) await desktop.frame.keyboard.press('x');
  };
  await type(1);
  const steps: SimulateStep[] = [
    { type: 'type', target: { selector: '#its' }, value: 'done' },
    { type: 'keypress', key: 'y' },
  ];
  const simulation = simulate('app.local.shared', steps.slice(0, 1));
  await type(50);
  // After a pause, the user goes on with the sentence at the same moment.
  await page.locator('#its:focus').waitFor();
  await type(20);
  expect(errorsOf(await simulation)).toEqual([]);
  expect(errorsOf(await simulate('app.local.shared', steps.slice(1)))).toEqual([]);
  await type(1);
  expect(await page.evaluate('[mine.value, its.value]')).toEqual(['x'.repeat(72), 'doney']);
});

test('a step says why it failed, and nothing pops up', async () => {
  const appId = 'app.local.faults';
  await open(
    appId,
    `<button id="throws" onclick="missing()">A</button>
    <button id="asks" onclick="confirm('Sure?'); window.open('https://example.com/')">B</button>
    <button id="dead" style="pointer-events:none">C</button><button disabled><b id="off">E</b></button><a href="other.html">Away</a><input type="file">
    <p style="position:relative"><button id="covered">D</button><i style="position:absolute;inset:0"></i>`,
  );
  const cases: [SimulateStep, string][] = [
    [click('#covered'), 'HIT_TEST_OCCLUDED'],
    [click('#dead'), 'POINTER_EVENTS_NONE'],
    [click('#off'), 'TARGET_DISABLED'],
    [click('#none'), 'TARGET_NOT_FOUND'],
    [click('##'), 'SIMULATE_INVALID_ARGUMENT'],
    [
      { type: 'upload', target: { selector: 'input' }, files: [process.execPath] },
      'SIMULATE_INVALID_ARGUMENT',
    ],
    [{ type: 'fly' } as never, 'SIMULATE_UNKNOWN_STEP_TYPE'],
  ];
  for (const [step, errorCode] of cases) {
    const result = await simulate(appId, [step, click('#throws')]);
    expect(result).toMatchObject({ ok: false, failedAtStep: 0, steps: [{ error: { errorCode } }] });
  }
  const { steps } = await simulate(appId, [click('a'), click('#throws'), click('#asks')], {
    abort_on_navigate: true,
  });
  expect(steps.map(({ evidence }) => evidence)).toEqual([
    undefined,
    { page_errors: [expect.stringContaining('missing is not defined')] },
    { dismissed_dialogs: ['Sure?'] },
  ]);
  expect(await desktop.asked()).toEqual([]);
});

test('a loop or a dialog ends a step at its limit, and the next request works', async () => {
  const appId = 'app.local.hangs';
  const page = await open(
    appId,
    `<button id="loop" onclick="for (;;);">A</button>
    <button id="ask" onclick="alert('Hi')">B</button><button id="fine">C</button>`,
  );
  page.on('dialog', () => {}); // Or Playwright dismisses it.
  for (const focus of [leaveComposer, () => composer().focus()]) {
    for (const selector of ['#loop', '#ask']) {
      await focus();
      const stuck = await simulate(appId, [click(selector)], {
        timeout_ms: 2_000,
        abort_on_dialog: false,
      });
      expect(errorsOf(stuck), selector).toEqual(['STEP_TIMEOUT']);
      expect(await simulate(appId, [click('#fine')]), selector).toMatchObject({ ok: true });
    }
  }
  await page.evaluate('void setTimeout(() => { for (;;); })');
  const { verdicts } = await check(appId, {
    actions: [{ type: 'validate', mode: 'render', timeout_ms: 500 }],
  });
  expect(verdicts).toMatchObject([{ ruleId: 'KIVO_PAGE_UNRESPONSIVE' }]);
  await desktop.call('appViewDestroy', appId);
});

test('a typed password is in no answer, log or evidence file, even if the app leaks it', async () => {
  const [appId, password] = ['app.local.login', 'correct horse'];
  await open(
    appId,
    `<input id="p" type="password"><p id="echo"></p>
    <button onclick="echo.append(p.value); localStorage.last = p.value; console.error('[app-bridge] got ' + p.value); throw new Error(p.value)">Go</button>`,
  );
  const steps: SimulateStep[] = [
    { type: 'type', target: { selector: '#p' }, value: password },
    click('button'),
  ];
  const answers = JSON.stringify([
    await simulate(appId, steps, { collect: { timeline: true, screenshot: 'per_step' } }),
    await inspect(appId, { scopes: ['errors', 'console', 'layout', 'feedback', 'baseline_diff'] }),
    await check(appId, {
      actions: [
        { type: 'validate', mode: 'render' },
        { type: 'probe', kind: 'storage' },
      ],
      collect: { logs_tail: 9 },
    }),
  ]);
  expect(answers).toContain('got [SECRET_REDACTED]');
  const files = [
    join(desktop.home, '.kivostrell'),
    join(desktop.userData, 'apps', appId),
    join(desktop.userData, 'logs'),
  ]
    .flatMap((folder) => readdirSync(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'));
  expect([answers, desktop.output(), ...files].filter((text) => text.includes(password))).toEqual(
    [],
  );
});

test('the agent checks an app through its tool', async () => {
  await open('app.local.broken', '<h1>Hi</h1><script>absent()</script>');
  await desktop.call('appViewHide', 'app.local.broken');
  await say(desktop.shell, 'Does it work?');
  await desktop.shell.getByText('It is broken.').waitFor();
  expect(JSON.stringify(model.requests)).toContain('absent is not defined');
});

test('the presets pass a check', async () => {
  const seeded = await openDesktop({ env: { KIVOSTRELL_PRESETS_DIR: '' } });
  try {
    const listApps = () =>
      readdirSync(join(seeded.userData, 'apps')).filter((name) => !name.startsWith('.'));
    await expect.poll(listApps).toHaveLength(readdirSync('resources/presets').length);
    for (const appId of listApps()) {
      await openApp(seeded, appId);
      expect(await seeded.call('debugCheck', appId, {})).toMatchObject({ ok: true, verdicts: [] });
    }
  } finally {
    await seeded.close();
  }
});

test('a start removes the runs that are older than a week', async () => {
  await expect.poll(() => existsSync(earlierRun(8))).toBe(false);
  expect(existsSync(earlierRun(6))).toBe(true);
});
