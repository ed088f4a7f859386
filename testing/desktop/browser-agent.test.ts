// The agent in the Browser app and in its private window, on a real desktop with a scripted model.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BROWSER_APP_ID, type OpenBrowser, openBrowser, WITH_PRESETS } from '../browser-app.ts';
import { type BrowserSite, startBrowserSite } from '../browser-site.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { answerMessageBox } from '../message-box.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';
import { type SteppedModel, startSteppedModel } from '../stepped-model.ts';
import { typeInto } from '../typing.ts';

/** The test site again, reached as a proxy: a host that is not local. */
const PUBLIC_SITE = 'http://shop.example';

let site: BrowserSite;
let model: SteppedModel;
let desktop: OpenDesktop;
let browser: OpenBrowser;
let downloads: string;

beforeAll(async () => {
  [site, model] = await Promise.all([startBrowserSite(), startSteppedModel()]);
  const proxy = { http_proxy: site.url, no_proxy: '127.0.0.1,localhost' };
  desktop = await openScriptedChat(model, undefined, {
    ...WITH_PRESETS,
    ...proxy,
    XDG_DOWNLOAD_DIR: '',
  });
  downloads = join(desktop.home, 'Downloads');
  browser = await openBrowser(desktop);
  // Without a listener, Playwright would dismiss every dialog.
  desktop.shell.context().on('dialog', () => {});
  // What the agent enters consists of these words, so nobody is asked.
  await ask(
    `Sign in as ada with secret, and write "Hello!" as Ada "L", Countess, in green. I agree. ${PUBLIC_SITE}`,
  );
});

afterAll(async () => {
  await desktop?.close();
  await model?.close();
  site?.close();
});

const panel = () => desktop.shell.frameLocator('[data-a2a-app-agent-web-surface]');

async function ask(message: string): Promise<void> {
  const input = panel().getByRole('textbox');
  await typeInto(input, message);
  await input.press('Enter');
}

const call = (tool: string, input?: Record<string, unknown>) =>
  model.callTool(`browser_${tool}`, input);
const callJson = async (tool: string, input?: Record<string, unknown>) => {
  const result = await call(tool, input);
  expect(result).toMatch(/^[{[]/);
  return JSON.parse(result);
};
const open = (path: string) => callJson('navigate', { url: site.url + path });
const evaluate = (script: string) => call('eval', { script });
/** Runs a script of the site's own in the tab at this path. */
const changePage = async (path: string, script: string, origin = site.url) =>
  (await browser.pageAt(origin + path)).evaluate(script);

/** Takes a snapshot, and returns a lookup of refs by role and name. */
async function snapshot(): Promise<(role: string, name: string) => string | undefined> {
  const lines = (await call('snapshot')).split('\n');
  return (role, name) =>
    lines.find((line) => line.includes(`] ${role} "${name}"`))?.match(/ref_\d+/)?.[0];
}

/** Starts a download, PDF save or upload, and returns how it ended. */
async function runTask(tool: string, input: object): Promise<string | undefined> {
  const protocolVersion = tool === 'upload' ? '3B' : '3A';
  const { taskId } = await callJson(tool, { protocolVersion, ...input });
  const end = new RegExp(`${taskId}.*"status":"(\\w+)","terminal":true`);
  await expect.poll(desktop.output).toMatch(end);
  return end.exec(desktop.output())?.[1];
}

test('the agent signs in, fills a form and uploads the file that the user picks', async () => {
  expect(await evaluate("const answer = await Promise.resolve('7'); [answer]")).toBe('["7"]');
  expect(await open('/login')).toEqual({ title: 'Sign in', url: `${site.url}/login` });
  let refOf = await snapshot();
  await call('fill', { ref: refOf('input', 'user'), value: 'ada' });
  await call('fill', { ref: refOf('input', 'password'), value: 'secret', pressEnter: true });
  expect(await call('read_page')).toBe('Signed in as ada');
  await expect.poll(browser.titles).toEqual(['Account']);

  await open('/form');
  await call('wait', { selector: '#nickname' });
  refOf = await snapshot();
  await call('fill', { ref: refOf('input', 'name'), value: 'Ada' });
  await call('fill', { selector: '#name', value: ' "L"', clear: false });
  await call('click', { selector: '#message' });
  await call('keyboard', { text: 'Hello!' });
  await call('keyboard', { key: 'Backspace' });
  await call('click', { ref: refOf('input', 'agree') });
  await call('select', { selector: '#color', text: 'Green' });
  expect(await call('select', { selector: '#color', value: 'blue' })).toContain(
    'ELEMENT_NOT_FOUND',
  );

  const file = join(desktop.home, 'cv.txt');
  writeFileSync(file, 'my life');
  await changePage('/form', 'changes = 0; attachment.onchange = () => changes++');
  const upload = { ref: refOf('input', 'attachment') };
  for (const [picked, status] of [
    [[], 'cancelled'],
    [[desktop.home], 'failed'],
    [[file], 'completed'],
  ] as const) {
    await desktop.answer('open-dialog', [...picked]);
    expect(await runTask('upload', upload)).toBe(status);
  }
  expect(await evaluate("changes // to the line's end")).toBe('1');

  // React's output appears, which moves the button to another position.
  await call('fill', { ref: refOf('input', 'nickname'), value: 'Countess' });
  expect(await call('read_page', { selector: '#nickname-state' })).toBe('Countess');
  expect(await call('click', { ref: refOf('button', 'Send') })).toContain('take a new snapshot');
  expect(await callJson('click', { ref: (await snapshot())('button', 'Send') })).toMatchObject({
    navigation: { url: `${site.url}/submit` },
  });
  expect(site.submissions).toEqual([
    {
      name: 'Ada "L"',
      message: 'Hello',
      color: 'green',
      agree: 'on',
      attachment: 'cv.txt: my life',
      nickname: 'Countess',
    },
  ]);
  // What the agent types may be a password, so it is never logged.
  expect(desktop.output()).not.toContain('Countess');
});

test('downloads never overwrite, and risky ones and PDFs go where the user says', async () => {
  expect(await open('/get/auto.txt')).toMatchObject({ title: 'Starting' });
  await open('/');
  const refOf = await snapshot();
  const ref = refOf('link', 'Download report');
  const inNewTab = refOf('link', 'Download in a new tab');
  const asPage = { url: `${site.url}/download/page.txt` };
  expect(await call('navigate', asPage)).toContain('the address is a download');
  const fromUrl = (url: string) => runTask('download', { url, source: 'page_link' });
  expect(await runTask('download', { ref })).toBe('completed');
  expect(await runTask('download', { ref: inNewTab })).toBe('completed');
  expect(await fromUrl(`${site.url}/download/report.txt`)).toBe('completed');
  expect(await fromUrl(`${site.url}/download/cut.txt?broken&ms=100`)).toBe('failed');
  await desktop.answer('save-dialog', null);
  expect(await fromUrl(`${site.url}/download/setup.exe?ms=500`)).toBe('cancelled');
  // A page, not an attachment: it is saved with the user's cookies, and the tab stays where it is.
  await desktop.answer('save-dialog', join(downloads, 'account.html'));
  expect(await fromUrl(`${site.url}/account`)).toBe('completed');
  expect(readFileSync(join(downloads, 'account.html'), 'utf8')).toContain('Signed in as ada');
  const names = ['account.html', 'auto.txt', 'notes.txt', 'page.txt'];
  const files = [...names, 'report (1).txt', 'report.txt'];
  expect(readdirSync(downloads).sort()).toEqual(files);
  expect(readFileSync(join(downloads, 'report (1).txt'), 'utf8')).toBe('contents of report.txt');

  // Adding the extension would overwrite a file that the dialog has not warned about.
  writeFileSync(join(downloads, 'page.pdf'), 'precious');
  await desktop.answer('save-dialog', join(downloads, 'page'));
  await desktop.answer('save-dialog', join(downloads, 'other'));
  expect(await runTask('save_pdf', { landscape: true })).toBe('completed');
  expect(readFileSync(join(downloads, 'page.pdf'), 'utf8')).toBe('precious');
  expect(readFileSync(join(downloads, 'other.pdf'), 'latin1')).toMatch(/^%PDF/);

  await model.finish('All saved.');
  await panel().getByText('All saved.').waitFor();
  await panel().getByText('PDF saved: other.pdf').waitFor();
  await ask('Go on');
  const nextRun = JSON.stringify((await model.nextRequest()).body.messages);
  expect(nextRun).toContain(createHash('sha256').update('contents of report.txt').digest('hex'));
  expect(nextRun).not.toContain(downloads);
});

test('the agent keeps what the user had typed in a page before asking for another', async () => {
  await open('/form');
  await model.finish('Here is the form.');
  await panel().getByText('Here is the form.').waitFor();
  const tab = await browser.pageAt(`${site.url}/form`);
  await tab.locator('#message').click();
  await tab.keyboard.type('Half a letter');
  await ask('Am I signed in?');
  expect(await call('navigate', { url: `${site.url}/account` })).toContain('Use browser_new_tab');
  expect(await tab.locator('#message').inputValue()).toBe('Half a letter');
  await tab.goto(site.url);
});

test('a dialog comes back to the agent, whose answer reaches the page', async () => {
  await open('/dialogs');
  const refOf = await snapshot();
  const cases = [
    [{ ref: refOf('button', 'Confirm') }, { action: 'accept' }, 'true'],
    [{ text: 'Prompt' }, { action: 'accept', promptText: 'Grace' }, 'Grace'],
    [{ text: 'Confirm' }, { action: 'dismiss' }, 'false'],
    [{ selector: 'button' }, { action: 'accept' }, 'alerted'],
  ] as const;
  for (const [target, response, answer] of cases) {
    expect(await callJson('click', target)).toMatchObject({ pending_dialog: true });
    expect(await call('snapshot')).toContain('DIALOG_PENDING');
    expect(await callJson('dialog', { action: 'list' })).toHaveLength(1);
    await call('dialog', response);
    expect(await call('read_page', { selector: '#answer' })).toBe(answer);
  }

  // Between the agent's calls, the page and its dialogs belong to the user.
  const tab = await browser.pageAt(`${site.url}/dialogs`);
  await tab.evaluate("setTimeout(() => document.querySelectorAll('button')[1].click())");
  await answerMessageBox(desktop, 'OK');
  expect(await callJson('dialog', { action: 'list' })).toEqual([]);

  // One that is still open blocks the agent too, and either of them may answer it.
  await tab.evaluate("setTimeout(() => document.querySelectorAll('button')[1].click())");
  await desktop.frame.getByRole('button', { name: 'Cancel', exact: true }).waitFor();
  expect(await callJson('click', { text: 'Alert' })).toMatchObject({ pending_dialog: true });
  await call('dialog', { action: 'accept' });
  expect(await call('read_page', { selector: '#answer' })).toBe('true');

  expect(await callJson('click', { text: 'Confirm' })).toMatchObject({ pending_dialog: true });
  expect(await open('/account')).toMatchObject({ title: 'Account' });
});

test('reading: text, links, images, console, screenshots and failed requests', async () => {
  expect(await open('/slow?ms=400')).toMatchObject({ title: 'Slow' });
  expect(await call('navigate', { url: `${site.url}/broken` })).toMatch(/^NAVIGATION_FAILED: /);
  await callJson('navigate', { url: PUBLIC_SITE });
  expect(await call('extract_data', { type: 'text' })).toContain('See here for prices.');
  await call('console');
  const change = `console.warn('careful', { n: 1 });
    document.body.insertAdjacentHTML('afterbegin', '<a href="/${'x'.repeat(300)}"><img src="/i.png"></a><input id="born" type="date">');
    document.body.style.height = '5000px'`;
  await changePage('/', change, PUBLIC_SITE);
  expect(await callJson('console')).toMatchObject([{ level: 'warn', message: 'careful {"n":1}' }]);
  expect(await callJson('get_images')).toMatchObject([{ src: `${PUBLIC_SITE}/i.png` }]);
  expect(await callJson('extract_data', { type: 'links', budget: { maxChars: 0 } })).toMatchObject({
    items: [{ text: '' }],
    nextCursor: 'cursor:1',
  });
  expect(await call('fill', { selector: '#born', value: 'May 1' })).toContain('INVALID_ARGUMENT');
  expect(await callJson('scroll', { pixels: 700 })).toMatchObject({ scrollY: 700 });
  expect(await call('wait', { text: 'never', timeout: 0 })).toContain('Timeout after 0ms');
  await call('screenshot', { selector: 'h1' });
  expect(JSON.stringify((await model.nextRequest()).body.messages.at(-1))).toContain('iVBORw0KGgo');

  // A probe of the Browser app shows the tab, which is lower than the app's own page.
  const probe = await desktop.call('appProbeRun', BROWSER_APP_ID, { action: 'screenshot' });
  const png = Buffer.from((probe as { base64Png: string }).base64Png, 'base64');
  expect(String(png.readUInt32BE(20))).toBe(await evaluate('innerHeight'));

  const failOften =
    "void setInterval(() => ['/status/500?token=abc', '/'].map((url) => fetch(url)), 200)";
  await changePage('/', failOften, PUBLIC_SITE);
  const { events } = await callJson('network', { protocolVersion: '3C', mode: 'errors' });
  expect([...new Set(events.map(({ url }: { url: string }) => url))]).toEqual([
    `${PUBLIC_SITE}/status/500?token=%5BREDACTED%5D`,
  ]);
});

test('the agent manages tabs, and the tab strip follows', async () => {
  const { tabHandle: first } = await callJson('active_tab');
  const { tabHandle: second } = await callJson('new_tab', { url: `${site.url}/account` });
  await open('/dialogs');
  const activeTab = async () => (await callJson('active_tab')).tab;
  await expect.poll(activeTab).toMatchObject({ canBack: true });
  expect(await callJson('back')).toMatchObject({ tab: { url: `${site.url}/account` } });
  await expect.poll(activeTab).toMatchObject({ canForward: true });
  expect(await callJson('forward')).toMatchObject({ tab: { url: `${site.url}/dialogs` } });
  await changePage('/dialogs', 'marker = 1');
  await callJson('reload', { force: true });
  expect(await evaluate('typeof marker')).toBe('undefined');
  await expect.poll(browser.titles).toEqual(['Test site', 'Dialogs']);
  await call('switch_tab', { tabHandle: first });
  expect(await evaluate('location.origin')).toBe(PUBLIC_SITE);
  await call('switch_tab', { tabHandle: second });

  // The user looks at another tab meanwhile, and closes the one in which the agent is at work.
  await browser.chrome.getByTitle('Test site').click();
  const waiting = evaluate('location.pathname');
  await browser.chrome.getByRole('button', { name: 'Show tab' }).click();
  expect(await waiting).toBe('/dialogs');
  await call('switch_tab', { tabHandle: first });
  const endless = call('navigate', { url: `${site.url}/endless` });
  await expect.poll(() => site.requests).toContain('GET /endless');
  await browser.chrome.getByRole('button', { name: 'Close tab' }).first().click();
  expect(await endless).toMatch(/^TAB_CLOSED/);
  expect(await callJson('list_tabs')).toMatchObject({
    tabs: [{ tabHandle: second, isActive: true }],
  });
  await expect.poll(browser.titles).toEqual(['Dialogs']);
  expect(await call('read_page')).toContain('TAB_CLOSED: your tab was closed');
  await callJson('new_tab');
  await callJson('close_tab', { tabHandle: second });
});

test('the agent works on while the user types or looks elsewhere, and recovers a crashed tab', async () => {
  await open('/form');
  const draft = panel().getByRole('textbox');
  await draft.click();
  const typed = 'The user keeps on typing here';
  const typing = desktop.frame.keyboard.type(typed, { delay: 30 });
  await call('click', { selector: '#message' });
  await call('keyboard', { text: 'agent' });
  await call('fill', { selector: '#name', value: 'agent' });
  await call('screenshot');
  await typing;
  expect(await draft.inputValue()).toBe(typed);
  expect(await evaluate("[message.value, document.querySelector('#name').value]")).toBe(
    '["agent","agent"]',
  );

  await desktop.shell.getByRole('button', { name: 'KivoAgent Chat' }).click();
  const { tabHandle } = await callJson('new_tab', { url: `${site.url}/many?count=3` });
  await call('click', { ref: (await snapshot())('button', 'Item 2') });
  expect(await evaluate('[document.title, innerWidth > 300]')).toBe('["Item 2",true]');

  const tab = await browser.pageAt(`${site.url}/many?count=3`);
  const session = await tab.context().newCDPSession(tab);
  session.send('Page.crash').catch(() => {});
  await browser.chrome.getByText('This tab has crashed').waitFor({ state: 'attached' });
  expect(await call('read_page')).toContain('TAB_CRASHED');
  expect(await open('/account')).toMatchObject({ title: 'Account' });
  await call('close_tab', { tabHandle });
  await openBrowser(desktop);
});

/** What no page may do, in whichever browser. `run` runs a script in `/account`. */
async function expectConfinement(run: (script: string) => Promise<unknown>): Promise<void> {
  const secret = join(desktop.home, 'cv.txt');
  const ownPage = browser.chrome.url();
  for (const url of [`file://${secret}`, `kivostrell://apps/${BROWSER_APP_ID}/`, ownPage]) {
    await open('/account');
    expect(await call('navigate', { url })).toMatch(
      /^Wrong arguments|^NAVIGATION_FAILED: rejected/,
    );
    expect(await call('cdp', { method: 'Page.navigate', params: { url } })).toMatch(
      /^NAVIGATION_FAILED/,
    );
    const address = JSON.stringify(url);
    const read = `fetch(${address}, { credentials: 'include' }).then(() => 'read', () => 'refused')`;
    expect(await run(read)).toBe('refused');
    await run(
      `document.body.append(Object.assign(document.createElement('iframe'), { src: ${address} }))`,
    );
    await run(`void (location = ${address})`);
    for (const frame of desktop.shell
      .context()
      .pages()
      .flatMap((page) => page.frames())) {
      expect(frame.url()).not.toMatch(/^file:/);
      // The local server answers a web page's frame with an empty refusal.
      const isIntruder = frame.url() === ownPage && frame !== browser.chrome.mainFrame();
      if (isIntruder) expect(await frame.content()).not.toContain('id="address"');
    }
  }
  await open('/account');
  for (const method of [
    'DOM.setFileInputFiles',
    'Network.getAllCookies',
    'Target.getTargets',
    'Input.dispatchDragEvent',
  ]) {
    expect(await call('cdp', { method, params: { files: [secret] } })).toMatch(
      /^PERMISSION_DENIED/,
    );
  }
  expect(await callJson('cdp', { method: 'Page.getLayoutMetrics' })).toHaveProperty(
    'cssContentSize',
  );
}

test('no tool reaches local files, our own pages, cookies or a path of its choice', async () => {
  await expectConfinement((script) => changePage('/account', script));
  const download = { protocolVersion: '3A', source: 'page_link' };
  const refusals: [string, Record<string, unknown>, string][] = [
    ['new_tab', { url: 'file:///' }, 'NAVIGATION_FAILED'],
    ['download', { ...download, url: 'file:///' }, 'NAVIGATION_FAILED'],
    ['download', { ...download, url: browser.chrome.url() }, 'NAVIGATION_FAILED'],
    [
      'download',
      { ...download, url: site.url, path: '/x' },
      'PERMISSION_DENIED: invalid args schema',
    ],
    ['download', download, 'PERMISSION_DENIED: provide exactly one of ref or url'],
    [
      'upload',
      { protocolVersion: '3B', ref: 'ref_1', filePath: '/x' },
      'PERMISSION_DENIED: invalid args',
    ],
    [
      'upload',
      { protocolVersion: '3B', ref: 'file' },
      'PERMISSION_DENIED: ref must be a snapshot ref',
    ],
    ['upload', { protocolVersion: '3B', ref: 'ref_1', snapshotId: 'old' }, 'STALE_TAB_GENERATION'],
    ['save_pdf', { protocolVersion: '2' }, 'VERSION_MISMATCH: protocolVersion must be 3A'],
    [
      'network',
      { protocolVersion: '3C', mode: 'errors' },
      'PERMISSION_DENIED: browser_network is disabled',
    ],
    ['eval', { script: 'document.cookie' }, 'PERMISSION_DENIED'],
    ['eval', { script: 'document.title = "Mine"' }, 'your scripts may only read'],
    ['wait', { expression: 'localStorage.token' }, 'PERMISSION_DENIED'],
    ['cookies', { action: 'list' }, 'There is no tool'],
  ];
  for (const [tool, input, refusal] of refusals) expect(await call(tool, input)).toContain(refusal);

  const url = `${site.url}/download/a.txt`;
  await runTask('download', { ...download, url, suggestedFilename: '../../.profile.txt' });
  expect(existsSync(join(downloads, 'profile.txt'))).toBe(true);
  await model.finish('Done.');
});

test("the main chat gets a private window without the user's cookies, and leaves the tab alone", async () => {
  await desktop.shell.getByRole('button', { name: 'KivoAgent Chat' }).click();
  await say(desktop.shell, `Look something up, not at ${browser.chrome.url()}`);
  expect(await open('/account')).toMatchObject({ title: 'Account' });
  expect(await call('read_page')).toBe('Signed out');
  expect(await callJson('cookies', { action: 'list' })).toEqual([]);
  expect(await call('list_tabs')).toContain('There is no tool');
  await call('cookies', { action: 'set', url: site.url, name: 'user', value: 'robot' });
  await open('/account');
  expect(await call('read_page')).toBe('Signed in as robot');
  await expectConfinement(evaluate);

  expect(await evaluate("document.title = prompt('Name?')")).toContain('pending_dialog');
  await call('dialog', { action: 'accept', promptText: 'Grace' });
  await evaluate('Document.prototype.querySelector = (text) => void (document.title = text)');
  expect(await call('read_page', { selector: 'h1, #code' })).toBe('Signed in as robot');
  expect(await evaluate('document.title'), 'the page has not seen the selector').toBe('Grace');
  await call('screenshot');
  expect(JSON.stringify((await model.nextRequest()).body.messages.at(-1))).toContain('iVBORw0KGgo');
  expect(await call('navigate', { url: `${site.url}/broken` })).toMatch(/^NAVIGATION_FAILED: /);
  await model.finish('Looked it up.');
  expect(await browser.titles()).toEqual(['Account']);
});

test('a task from the main chat reaches the tabs of a browser that is closed', async () => {
  await desktop.shell.getByRole('button', { name: 'KivoAgent Chat' }).click();
  await desktop.call('appViewDestroy', BROWSER_APP_ID);
  await say(desktop.shell, `@Browser am I signed in at ${site.url}?`);
  expect(await open('/account')).toMatchObject({ title: 'Account' });
  expect(await call('read_page')).toBe('Signed in as ada');
  expect(await callJson('list_tabs')).toMatchObject({ tabs: [{ isActive: true }] });
  await model.finish('You are Ada.');
  await desktop.shell.getByText('You are Ada.').first().waitFor();
});
