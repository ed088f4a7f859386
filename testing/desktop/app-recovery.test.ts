import { afterAll, beforeAll, expect, test } from 'vitest';
import { collectNotices, findAppPage, loadApp, openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';

const bystander = 'app.local.bystander';
let desktop: OpenDesktop;

beforeAll(async () => {
  desktop = await openDesktop({ env: { KIVOSTRELL_APP_TIMEOUT_MS: '8000' } });
  writeApp(desktop, bystander, { 'index.html': '<script>window.startedAt = Date.now()</script>' });
  await loadApp(desktop, bystander);
});
afterAll(() => desktop?.close());

const stateOf = (appId: string) => desktop.call('appViewGetSurfaceState', appId);
const evaluate = (appId: string, script: string) => desktop.call('appViewEval', appId, script);
const freeze = (appId: string) =>
  evaluate(appId, 'void setTimeout(() => { for (;;) console.error(1); })');

function recoveriesOf(appId: string): { reason: string }[] {
  const lines = desktop.log('wcv-recovery.jsonl').split('\n').filter(Boolean);
  const events = lines.map((line) => JSON.parse(line));
  return events.filter((event) => event.appId === appId && event.type === 'main_recover_done');
}

async function crash(appId: string): Promise<void> {
  const page = await findAppPage(desktop, appId);
  const session = await page.context().newCDPSession(page);
  // Never answered.
  session.send('Page.crash').catch(() => {});
}

test('an app that loops forever comes back by itself and disturbs nobody', async () => {
  const appId = 'app.local.looping';
  const startedAt = await evaluate(bystander, 'startedAt');
  writeApp(desktop, appId, { 'index.html': '<h1>Alive</h1>' });
  await openApp(desktop, appId);
  await freeze(appId);
  await expect(evaluate(appId, '1')).rejects.toThrow('app-view eval timed out after 3000ms');
  expect(await evaluate(bystander, 'startedAt')).toBe(startedAt);

  await expect.poll(() => recoveriesOf(appId)).toMatchObject([{ reason: 'unresponsive' }]);
  expect(await stateOf(appId)).toMatchObject({ appRevision: '1', location: { kind: 'main-slot' } });
  expect(await evaluate(bystander, 'startedAt')).toBe(startedAt);

  // The user need not wait for the recovery.
  await freeze(appId);
  expect(await desktop.call('appViewReload', appId)).toEqual({ ok: true });
  expect(await evaluate(appId, 'document.body.innerText')).toBe('Alive');
  expect(await stateOf(appId)).toMatchObject({ location: { kind: 'main-slot' } });
});

test('an app that loops while it starts ends in the error page', async () => {
  const appId = 'app.local.stuck';
  writeApp(desktop, appId, { 'index.html': '<script>for (;;);</script>' });
  expect(await loadApp(desktop, appId)).toEqual({ ok: true });
  expect(await evaluate(appId, 'document.body.innerText')).toContain('loadURL timed out');
  expect(await stateOf(appId)).toMatchObject({ location: { kind: 'main-slot' } });
});

test('a page stays whose pictures load for longer than a page may take', async () => {
  const appId = 'app.local.album';
  const index = `<input><script>
    const next = () => {
      const photo = document.body.appendChild(new Image());
      photo.onload = performance.now() < 12000 && next;
      photo.src = 'photo.svg?' + document.images.length;
    };
    next();
  </script>`;
  const photo = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
  writeApp(desktop, appId, { 'index.html': index, 'photo.svg': photo });
  const loading = loadApp(desktop, appId);
  const page = await findAppPage(desktop, appId);
  await page.getByRole('textbox').fill('Written meanwhile');
  expect(await loading).toEqual({ ok: true });
  expect(await page.evaluate('document.readyState')).toBe('interactive');
  expect(await page.getByRole('textbox').inputValue()).toBe('Written meanwhile');
});

test('a crashing app is rebuilt three times, then left to the user', async () => {
  const appId = 'app.local.crashing';
  const crashes = await collectNotices(desktop, 'onAppCrashed');
  const requests = await collectNotices(desktop, 'onAppAutoRecover');
  const heartbeats = await collectNotices(desktop, 'onMcpSandboxHeartbeat');
  writeApp(desktop, appId, { 'index.html': '<h1>Alive</h1>' });
  const page = await openApp(desktop, appId);
  await page.getByText('Alive').click();
  for (const attempt of [1, 2]) {
    await expect.poll(() => evaluate(appId, 'document.hasFocus()')).toBe(true);
    await crash(appId);
    await expect.poll(() => recoveriesOf(appId)).toHaveLength(attempt);
    expect(await stateOf(appId)).toMatchObject({ location: { kind: 'main-slot' } });
  }
  const [recovering, alive] = [
    { appId, state: 'recovering' },
    { appId, state: 'alive' },
  ];
  await expect.poll(heartbeats).toMatchObject([recovering, alive, recovering, alive]);
  await crash(appId);
  await expect.poll(requests).toMatchObject([{ appId, attempt: 3 }]);
  await loadApp(desktop, appId);
  await crash(appId);
  await expect.poll(crashes).toMatchObject([{ appId }]);
  expect(await stateOf(appId)).toMatchObject({ location: { kind: 'destroyed' } });
});

test('a hidden app recovers without covering the one that the user is looking at', async () => {
  const appId = 'app.local.front';
  writeApp(desktop, appId, { 'index.html': 'Front' });
  await openApp(desktop, appId);
  await crash(bystander);
  await expect.poll(() => recoveriesOf(bystander)).toHaveLength(1);
  expect(await stateOf(bystander)).toMatchObject({
    mainActiveAppId: appId,
    location: { kind: 'suspended' },
  });
});

test('losing the GPU process rebuilds the views', async () => {
  const appId = 'app.local.drawing';
  writeApp(desktop, appId, { 'index.html': '<h1>Drawing</h1>' });
  await openApp(desktop, appId);
  const browser = await desktop.shell.context().browser()?.newBrowserCDPSession();
  await browser?.send('Browser.crashGpuProcess');
  await expect.poll(() => recoveriesOf(appId)).toHaveLength(1);
  await expect
    .poll(() => desktop.call('appViewWaitForPaint', appId, 5000))
    .toMatchObject({ status: 'content' });

  // An app that is just being opened must not end in an error.
  const busy = 'app.local.busy';
  const wait = 'for (const end = Date.now() + 1000; Date.now() < end;);';
  writeApp(desktop, busy, { 'index.html': `<h1>Busy</h1><script>${wait}</script>` });
  const opened = openApp(desktop, busy);
  await findAppPage(desktop, busy);
  await browser?.send('Browser.crashGpuProcess');
  await (await opened).getByText('Busy').waitFor();
  expect(await stateOf(busy)).toMatchObject({ location: { kind: 'main-slot' } });
});
