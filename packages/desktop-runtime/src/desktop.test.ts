// Everything here runs in a real headless browser.
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Locator, Page as TestPage } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { connectBrowser } from '../../../testing/connect-browser.ts';
import {
  bridgeSource,
  type Desktop,
  type DesktopWindow,
  startDesktop,
  type View,
} from './index.ts';
import { coloursAt } from './test-images.ts';
import { type DesktopRemote, readRelay } from './testing.ts';

const folder = mkdtempSync(join(tmpdir(), 'desktop-runtime-'));
const files = join(folder, 'files');
let desktop: Desktop;
let window: DesktopWindow;
let remote: DesktopRemote;
let browser: Browser;
const sent: unknown[] = [];

const page = (body: string) =>
  new Response(`<!doctype html><title>A page</title>${body}`, {
    headers: { 'content-type': 'text/html' },
  });

beforeAll(async () => {
  mkdirSync(join(files, 'inside'), { recursive: true });
  for (const name of ['a.txt', 'b.png']) writeFileSync(join(files, name), name);
  const relayFile = join(folder, 'relay.json');
  const profileFolder = join(folder, 'profile');
  mkdirSync(profileFolder);
  // The profile comes from another computer, where it was open as it was copied.
  symlinkSync('another-computer-1', join(profileFolder, 'SingletonLock'));
  desktop = startDesktop({
    name: 'Test',
    profileFolder,
    schemes: [{ name: 'kivostrell', foldersApart: ['apps'] }],
    headless: true,
    testRelayFile: relayFile,
    exit: () => {},
    messages: {
      call: (frame, channel, args) => {
        if (channel === 'fail') throw new Error('BAD: it failed');
        if (channel === 'count') return 1n;
        if (channel === 'bytes') return { file: { bytes: args[0] } };
        return { types: args.map((arg) => typeof arg), last: args.at(-1), isTop: frame.isTop };
      },
      send: (frame, channel, args) => void sent.push([frame.url, channel, ...args]),
    },
  });
  desktop.defaultSession.handleScheme('kivostrell', (request) => {
    const { pathname } = new URL(request.url);
    if (pathname === '/frames.html') {
      return page('<iframe src="/known.html"></iframe><iframe src="/other.html"></iframe>');
    }
    if (pathname === '/nothing') return new Response(null, { status: 204 });
    const leaves = pathname === '/leaving' ? "<script>location = '/nothing'</script>" : '';
    return page(`<p>${request.url}</p><input value="some words">${leaves}`);
  });
  window = desktop.createWindow({
    hasTitleStrip: true,
    page: { bridges: [{ source: bridge, subFrames: ['kivostrell://shell/known.html'] }] },
  });
  await window.page.load('kivostrell://shell/index.html');
  remote = readRelay(relayFile);
  browser = await connectBrowser(remote.address);
});

afterAll(async () => {
  await browser?.close();
  await desktop?.quit();
  rmSync(folder, { recursive: true, force: true });
});

const bridge = bridgeSource(
  (bridge, { answer }) => {
    const seen = new WeakSet<object>();
    bridge.expose('api', {
      answer,
      same: (value: unknown) => value,
      hasSeen: (listener: object) => seen.has(listener) || !seen.add(listener),
      ask: (...args: unknown[]) => bridge.call('ask', ...args),
      fail: (channel = 'fail') => bridge.call(channel),
      echo: (bytes: Uint8Array) => bridge.call('bytes', bytes),
      tell: (word: string) => bridge.send('tell', word),
      on: (listener: (payload: unknown) => void) => bridge.on('news', listener),
    });
  },
  { answer: 42 },
);

/** The compositor page, which shows menus, message boxes and file dialogs. */
function surface(): TestPage {
  const pages = browser.contexts()[0]?.pages() ?? [];
  return pages.find((one) => one.url().startsWith('isolated-app:')) as TestPage;
}

test('a page reaches the main process through its bridge, and nothing else of it', async () => {
  const { page } = window;
  expect(await page.run('[api.answer, typeof bridge, typeof receive, isSecureContext]')).toEqual([
    42,
    'undefined',
    'undefined',
    true,
  ]);
  const asked = await page.run('api.ask(1, undefined, { a: [true] })');
  const types = ['number', 'undefined', 'object'];
  expect(asked).toEqual({ types, last: { a: [true] }, isTop: true });
  expect(await page.run('api.fail().catch((error) => error.message)')).toBe('BAD: it failed');
  expect(await page.run("api.fail('count').catch((error) => error.message)")).toMatch(/BigInt/);
  await page.run('window.heard = []; window.off = api.on((news) => heard.push(news)); 0');
  expect(page.send('news', { n: 1 })).toBe(true);
  await expect.poll(() => page.run('heard')).toEqual([{ n: 1 }]);
  await page.run('off()');
  page.send('news', { n: 2 });
  await page.run("api.tell('done')");
  await expect.poll(() => sent).toEqual([['kivostrell://shell/index.html', 'tell', 'done']]);
  expect(await page.run('heard.length')).toBe(1);
  await expect(page.run('api = 1; api.answer = 2; api.answer')).resolves.toBe(42);
});

test('what passes between a page and its bridge stays what it is', async () => {
  const passes = `(() => {
    const show = (value) => [String(value), value?.constructor.name, Object.entries(value ?? {}).join()];
    const values = [['a', 1, null], { a: true }, { a: undefined }, [undefined, 1], NaN, new Date(0), Uint8Array.of(7), undefined];
    return [values.map((value) => show(api.same(value))), values.map(show), api.same([(n) => n + 1])[0](1)];
  })()`;
  // Some old libraries define `Array.prototype.toJSON`.
  for (const before of ['', "Array.prototype.toJSON = () => 'a text';"]) {
    const [passed, own, called] = await window.page.run<unknown[]>(`${before} ${passes}`);
    expect([passed, called], before).toEqual([own, 2]);
  }
});

test('bytes cross in both directions, wherever they are in a message', async () => {
  const echo = `api.echo(Uint8Array.of(0, 7, 255)).then(({ file: { bytes } }) =>
    [bytes instanceof Uint8Array, ...bytes])`;
  expect(await window.page.run(echo)).toEqual([true, 0, 7, 255]);
});

test('a bridge knows a listener again, and does not keep it once it is taken back', async () => {
  const shell = browser
    .contexts()[0]
    ?.pages()
    .find((one) => one.url().includes('/index.html'));
  const seen = await window.page.run(`(() => {
    const listener = () => {};
    window.kept = new WeakRef(listener);
    api.on(listener)();
    return [api.hasSeen(listener), api.hasSeen(listener)];
  })()`);
  expect(seen).toEqual([false, true]);
  const isKept = async () => {
    await shell?.requestGC();
    return window.page.run('kept.deref() !== undefined');
  };
  await expect.poll(isKept).toBe(false);
});

test('only sub-frames at the named addresses get the bridge', async () => {
  await window.page.load('kivostrell://shell/frames.html');
  const found = '[...document.querySelectorAll("iframe")].map((f) => typeof f.contentWindow.api)';
  expect(await window.page.run(found)).toEqual(['object', 'undefined']);
  await expect
    .poll(() => window.page.frames.map(({ url, isTop }) => [url, isTop]).sort())
    .toEqual([
      ['kivostrell://shell/frames.html', true],
      ['kivostrell://shell/known.html', false],
    ]);
});

test('a page tells where it is, whether it got there, and finds the way back', async () => {
  const { page } = window;
  const [first, place] = ['kivostrell://shell/first', 'kivostrell://shell/first#place'];
  const visits: [address: string, outcome: string, url: string][] = [
    [first, 'loaded', first],
    [place, 'loaded', place],
    [place, 'loaded', place],
    ['about:blank', 'loaded', 'about:blank'],
    ['http://127.0.0.1:9/', 'LOAD_FAILED: ERR_UNSAFE_PORT at http://127.0.0.1:9/', 'about:blank'],
    // The document's own navigation brings no other one, and keeps its load event from firing.
    ['kivostrell://shell/leaving', 'loaded', 'kivostrell://shell/leaving'],
    [first, 'loaded', first],
  ];
  for (const [address, outcome, url] of visits) {
    const found = await page.load(address).then(
      () => 'loaded',
      ({ message }) => message,
    );
    expect([found, page.url, page.isLoading], address).toEqual([outcome, url, false]);
  }
  const second = 'kivostrell://shell/second';
  await page.load(second);
  page.goBack();
  await expect.poll(() => [page.url, page.canGoForward]).toEqual([first, true]);
  page.goForward();
  await expect.poll(() => [page.url, page.canGoForward]).toEqual([second, false]);
});

test('a menu is chosen with the keyboard, a message box answered with the pointer', async () => {
  const chosen: string[] = [];
  desktop.setApplicationMenu([
    { label: 'First', items: [{ role: 'hide' }, { type: 'separator' }, { role: 'about' }] },
    {
      label: 'Second',
      items: [
        { label: 'Off', isEnabled: false },
        { label: 'More', items: [{ label: 'Deep', click: () => chosen.push('deep') }] },
        { label: 'Keys', accelerator: 'CmdOrCtrl+Shift+K', click: () => chosen.push('keys') },
      ],
    },
  ]);
  const { keyboard } = surface();
  await surface().getByRole('button', { name: 'First' }).click();
  // Unsupported roles are omitted, and so is the separator that would be left over.
  expect(await surface().getByRole('menu').ariaSnapshot()).toBe(
    '- menu:\n  - menuitem "About Test"',
  );
  for (const key of ['ArrowRight', 'ArrowRight', 'Enter']) await keyboard.press(key);
  await expect.poll(() => chosen).toEqual(['deep']);
  await keyboard.press('Control+Shift+K');
  await expect.poll(() => chosen).toEqual(['deep', 'keys']);

  // A click on what the box has just covered must not answer it.
  await surface().evaluate(() => {
    new MutationObserver((_, observer) => {
      observer.disconnect();
      document.querySelector<HTMLElement>('dialog .button.default')?.click();
    }).observe(document.body, { childList: true });
  });
  const answer = desktop.dialogs.message({
    message: 'Sure?',
    buttons: ['No', 'Yes'],
    cancelButton: 0,
    checkbox: { label: 'Always' },
  });
  // Nor must any of a series, as in a game.
  const yes = surface().getByRole('button', { name: 'Yes' });
  await yes.evaluate(async (button: HTMLElement) => {
    for (let count = 0; count < 15; count++) {
      button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
      button.click();
      await new Promise((done) => setTimeout(done, 100));
    }
  });
  await surface().getByLabel('Always').check();
  await yes.click();
  expect(await answer).toEqual({ button: 1, isChecked: true });
});

test('a shortcut goes by the letter on the key, and by its place if the layout has no Latin letters', async () => {
  const chosen: string[] = [];
  desktop.setApplicationMenu([
    {
      label: 'File',
      items: [{ label: 'Quit', accelerator: 'Ctrl+Q', click: () => chosen.push('quit') }],
    },
  ]);
  await window.page.load('kivostrell://shell/index.html');
  const pages = browser.contexts()[0]?.pages() ?? [];
  const page = pages.find((one) => one.url().endsWith('/index.html')) as TestPage;
  await page.evaluate(() => {
    const unused: string[] = [];
    addEventListener('keydown', (event) => {
      setTimeout(() => event.defaultPrevented || unused.push(event.key));
    });
    Object.assign(window, { unused });
  });
  const debuggerOfPage = await page.context().newCDPSession(page);
  const press = (key: string, code: string) =>
    debuggerOfPage.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, code, modifiers: 2 });
  // Select all on a French keyboard, and on a Russian one.
  await press('a', 'KeyQ');
  await press('ф', 'KeyA');
  await expect.poll(() => page.evaluate('unused')).toEqual(['a', 'ф']);
  expect(chosen).toEqual([]);
  await press('q', 'KeyA');
  await press('й', 'KeyQ');
  await expect.poll(() => chosen).toEqual(['quit', 'quit']);
});

test('a menu item that the user chooses by key is a command, and one that the page clicks by itself is not', async () => {
  await window.page.load('kivostrell://shell/index.html');
  const pages = browser.contexts()[0]?.pages() ?? [];
  const shell = pages.find((one) => one.url().endsWith('/index.html')) as TestPage;
  await shell.evaluate(() => {
    const item = document.createElement('div');
    Object.assign(item, { role: 'menuitem', tabIndex: 0, textContent: 'Export' });
    item.addEventListener('keydown', () => item.click());
    document.body.append(item);
  });
  const item = shell.getByRole('menuitem', { name: 'Export' });
  const isCommand = () => desktop.typing.takeAct(window.page);
  await item.press('Enter');
  await expect.poll(isCommand).toBe(true);
  await item.press('ArrowDown');
  await item.evaluate((element: HTMLElement) => element.click());
  // What the page reports arrives in order.
  await window.page.run('api.ask()');
  expect(isCommand()).toBe(false);
  await item.evaluate((element) => element.remove());
});

/** Nobody has clicked for the dialog, so the key leads into it: to the list, or the name of a new file. */
async function enterDialog(control: Locator): Promise<void> {
  const isThere = () => control.evaluate((element) => element === document.activeElement);
  await expect.poll(() => surface().keyboard.press('F6').then(isThere)).toBe(true);
}

test('file dialogs show what fits, and a script can answer in their place', async () => {
  const filters = [{ name: 'Pictures', extensions: ['png'] }];
  const opened = desktop.dialogs.open({ defaultPath: files, filters, acceptLabel: 'Use it' });
  const rows = surface().getByRole('option').locator('.name');
  await expect.poll(() => rows.allInnerTexts()).toEqual(['inside', 'b.png']);
  await rows.getByText('inside').click();
  await surface().getByRole('button', { name: 'Open' }).waitFor();
  await rows.getByText('b.png').click();
  await surface().getByRole('button', { name: 'Use it' }).click();
  expect(await opened).toEqual([join(files, 'b.png')]);

  const typed = desktop.dialogs.open({ defaultPath: files });
  await rows.getByText('a.txt').waitFor();
  await surface().getByLabel('Folder', { exact: true }).fill(join(files, 'a.txt'));
  await surface().keyboard.press('Enter');
  expect(await typed).toEqual([join(files, 'a.txt')]);

  const all = desktop.dialogs.open({ defaultPath: files, kind: 'files' });
  await rows.getByText('a.txt').waitFor();
  await enterDialog(surface().getByRole('listbox'));
  const keyboard = await surface().context().newCDPSession(surface());
  // Ctrl+A on a Russian keyboard.
  const key = { key: 'ф', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 2 };
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await surface().keyboard.press('Enter');
  expect(await all).toEqual([join(files, 'a.txt'), join(files, 'b.png')]);

  const saved = desktop.dialogs.save({ defaultPath: join(files, 'a.txt') });
  await enterDialog(surface().getByLabel('File name'));
  await surface().keyboard.press('Enter');
  await surface().getByRole('button', { name: 'Replace' }).click();
  expect(await saved).toBe(join(files, 'a.txt'));

  await remote.answer('open-dialog', ['/chosen']);
  expect(await desktop.dialogs.open({ kind: 'folder' })).toEqual(['/chosen']);
  expect((await remote.asked()).at(-1)).toEqual({
    surface: 'open-dialog',
    options: { kind: 'folder' },
  });
});

test('a folder that is still being read is the one that “Open” means', async () => {
  const opened = desktop.dialogs.open({ defaultPath: files, kind: 'folder' });
  await surface().getByRole('option').getByText('inside').waitFor();
  await surface()
    .getByLabel('Folder', { exact: true })
    .evaluate(
      (field: HTMLInputElement, path) => {
        field.value = path;
        field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
        field.closest('dialog')?.querySelector<HTMLElement>('.default')?.click();
      },
      join(files, 'inside'),
    );
  expect(await opened).toEqual([join(files, 'inside')]);
});

test('a name typed for saving is a path, and no file is replaced without a question', async () => {
  writeFileSync(join(files, 'inside', 'report.pdf'), 'old');
  const nameField = surface().getByLabel('File name');
  const rows = surface().getByRole('option');
  const replace = surface().getByRole('button', { name: 'Replace' });
  const existing = join(files, 'inside', 'report.pdf');
  for (const typed of ['inside/report.pdf', existing, 'inside']) {
    const saved = desktop.dialogs.save({ defaultPath: join(files, 'new.pdf') });
    await rows.getByText('inside').waitFor();
    await nameField.fill(typed);
    await nameField.press('Enter');
    if (typed === 'inside') {
      // A folder opens, and so does the question for a file that is chosen in the list.
      await rows.getByText('report.pdf').dblclick();
    }
    await replace.click();
    expect(await saved, typed).toBe(existing);
  }

  const added = desktop.dialogs.save({ defaultPath: join(files, 'new.pdf') });
  await nameField.fill('missing/new.pdf');
  await nameField.press('Enter');
  await surface().getByRole('alertdialog').getByRole('button', { name: 'OK' }).click();
  await nameField.fill('inside/new.pdf');
  await nameField.press('Enter');
  expect(await added).toBe(join(files, 'inside', 'new.pdf'));
});

test('Enter that ends the composition of a character does not end the dialog', async () => {
  const saved = desktop.dialogs.save({ defaultPath: join(files, 'new.pdf') });
  const nameField = surface().getByLabel('File name');
  await nameField.fill('');
  const typing = await surface().context().newCDPSession(surface());
  const composed = { text: 'shu', selectionStart: 3, selectionEnd: 3 };
  await typing.send('Input.imeSetComposition', composed);
  const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 };
  await typing.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await typing.send('Input.insertText', { text: '书.pdf' });
  await nameField.press('Enter');
  expect(await saved).toBe(join(files, '书.pdf'));
});

test('typing in the list finds the name that begins so', async () => {
  for (const name of ['notes.txt', 'nut.txt', 'tea.txt']) writeFileSync(join(files, name), '');
  const opened = desktop.dialogs.open({ defaultPath: files });
  await surface().getByRole('option').getByText('nut.txt').waitFor();
  await enterDialog(surface().getByRole('listbox'));
  await surface().keyboard.type('nut');
  const readRow = () => document.activeElement?.ariaActiveDescendantElement?.textContent;
  expect(await surface().evaluate(readRow)).toContain('nut.txt');
  await surface().keyboard.press('Enter');
  expect(await opened).toEqual([join(files, 'nut.txt')]);
});

test('a screen reader hears of each question that opens by itself, under its own name', async () => {
  const heard = await surface().evaluateHandle(() => {
    const texts: string[] = [];
    Object.assign(document, { ariaNotify: (text: string) => texts.push(text) });
    return texts;
  });
  const questions = {
    'Use the network?': 'It asks for 127.0.0.1.',
    'Run programs?': 'With your rights.',
  };
  const answers = Object.entries(questions).map(([message, detail]) =>
    desktop.dialogs.message({
      type: 'question',
      message,
      detail,
      buttons: ['Allow', 'Deny'],
      cancelButton: 1,
    }),
  );
  // The latest lies on top.
  for (const name of Object.keys(questions).reverse()) {
    const box = surface().getByRole('alertdialog', { name, exact: true });
    await box.getByRole('heading', { name }).waitFor();
    await box.getByRole('button', { name: 'Deny' }).click();
  }
  expect(await Promise.all(answers)).toMatchObject([{ button: 1 }, { button: 1 }]);
  const hint = 'To answer with the keyboard, press F6.';
  expect(await heard.jsonValue()).toEqual(
    Object.entries(questions).map((texts) => [...texts, hint].join('\n')),
  );
});

test('a file input opens our file dialog, unless a tool uses the page', async () => {
  const page = desktop.createHiddenPage();
  await page.load('kivostrell://shell/index.html');
  const pick = `new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept: '.txt' });
    input.onchange = () => resolve(input.files[0].text());
    input.oncancel = () => resolve('cancelled');
    input.click();
  })`;
  for (const [paths, result] of [
    [[join(files, 'a.txt')], 'a.txt'],
    [[], 'cancelled'],
  ] as [string[], string][]) {
    await remote.answer('open-dialog', paths);
    expect(await page.run(pick, { asUser: true })).toBe(result);
  }
  expect((await remote.asked()).at(-1)?.options).toMatchObject({
    kind: 'file',
    filters: [{ extensions: ['txt'] }, { extensions: ['*'] }],
  });
  const asked = (await remote.asked()).length;
  const pickFolder = pick.replace("type: 'file'", "type: 'file', webkitdirectory: true");
  expect(await page.run(pickFolder, { asUser: true })).toBe('cancelled');
  page.dismissDialogs(() => {});
  expect(await page.run(pick, { asUser: true })).toBe('cancelled');
  expect(await remote.asked()).toHaveLength(asked);
  page.destroy();
});

test('views lie where they are put, the last one on top, and screenshots show them so', async () => {
  const [red, blue] = ['255 0 0', '0 0 255'];
  const views = await Promise.all(
    [red, blue].map(async (colour, index) => {
      const view = desktop.createView();
      window.addView(view);
      view.setBounds({ x: index * 50, y: index * 50, width: 100, height: 100 });
      await view.page.loadHtml(`<body style="background: rgb(${colour})">`);
      return view;
    }),
  );
  const strip = 30;
  const places = [25, 75, 125].map((x): [number, number] => [x, x + strip]);
  const shown = async () => coloursAt(surface(), await window.capture(), places);
  await expect.poll(shown).toMatchObject({ colours: [red, blue, blue] });
  window.addView(views[0] as View);
  await expect.poll(shown).toMatchObject({ colours: [red, red, blue] });

  const { page } = views[0] as View;
  await page.setZoomFactor(2);
  await expect.poll(() => page.run('innerWidth')).toBe(50);
  await page.run(
    "document.body.style.background = 'linear-gradient(90deg, #f00 50%, #00f 50%)'; 0",
  );
  const small = await page.capture({ maxWidth: 40 });
  expect(
    await coloursAt(surface(), small, [
      [5, 5],
      [35, 5],
    ]),
  ).toEqual({ colours: [red, blue], size: [40, 40] });
  for (const view of views) view.destroy();
  expect(window.views).toEqual([]);
});

test('dialogs use the language of the window page', async () => {
  const titled = new Promise((resolve) => window.page.once('title-changed', resolve));
  await window.page.run(
    "document.documentElement.lang = 'zh-CN'; setTimeout(() => { document.title = '中文'; }); 0",
  );
  await titled;
  const answer = desktop.dialogs.message({ message: '完成' });
  await surface().getByRole('button', { name: '确定' }).click();
  expect(await answer).toEqual({ button: 0, isChecked: false });
});

test('a window lives on when a process behind it is lost', async () => {
  const { page } = window;
  await page.load('kivostrell://shell/index.html');
  const canAskAndLoad = "Promise.all([api.ask(), fetch('/x')]).then(([, { status }]) => status)";
  const gone: string[] = [];
  desktop.on('child-process-gone', ({ type, reason }) => gone.push(`${type} ${reason}`));
  for (const { pid, type } of await desktop.processes()) {
    if (type === 'gpu' || type === 'utility') process.kill(pid, 'SIGKILL');
  }
  await expect.poll(() => gone.sort()).toEqual(['gpu killed', 'utility abnormal-exit']);
  await expect.poll(() => page.run(canAskAndLoad)).toBe(200);

  const crashed = new Promise((resolve) => page.once('crashed', resolve));
  await page.crash();
  expect(await crashed).toMatchObject({ reason: 'crashed' });
  await page.reload();
  expect(await page.run(canAskAndLoad)).toBe(200);

  const renewed = new Promise((resolve) => page.once('loaded', resolve));
  const session = await surface().context().newCDPSession(surface());
  session.send('Page.crash').catch(() => {});
  await renewed;
  expect(await page.run(canAskAndLoad)).toBe(200);
});
