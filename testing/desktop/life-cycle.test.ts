import { once } from 'node:events';
import {
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { checkScreen } from '../check-screen.ts';
import { connectBrowser } from '../connect-browser.ts';
import {
  endProgram,
  findRelay,
  type OpenDesktop,
  openDesktop,
  startProgram,
} from '../desktop-driver.ts';

test('a closed window ends the program, and opens in the same place with the next start', async () => {
  const first = await openDesktop();
  await first.call('setWindowTheme', 'light');
  const launched = startProgram(first.home);
  await once(launched.program, 'exit');
  expect([launched.program.exitCode, launched.output()]).toEqual([
    0,
    expect.stringContaining('already running'),
  ]);

  await first.frame.getByRole('menubar').getByText('File').click();
  const ended = once(first.program, 'exit');
  await first.frame.getByText('Close').click();
  expect(await ended).toEqual([0, null]);
  await expectNoProcess(first.home);
  expect(first.log('boot.log')).toMatch(/event: window-all-closed \(mainWindowEverCreated=true\)/);

  const stateFile = join(first.userData, 'window-state.json');
  const state = JSON.parse(readFileSync(stateFile, 'utf8'));
  expect(state).toMatchObject({ isMaximized: false, theme: 'light' });
  state.bounds = { x: 40, y: 30, width: 900, height: 640 };
  writeFileSync(stateFile, JSON.stringify(state));
  await first.close({ keepsHome: true });

  const second = await openDesktop({ home: first.home });
  const place = () => second.frame.evaluate(() => [screenX, screenY, outerWidth, outerHeight]);
  await expect.poll(place).toEqual([40, 30, 900, 640]);
  await second.close({ keepsHome: true });

  writeFileSync(stateFile, '{"bounds":');
  mkdirSync(join(first.userData, '.kivostrell'), { recursive: true });
  writeFileSync(join(first.userData, '.kivostrell', 'app-permissions.json'), '');
  const third = await openDesktop({ home: first.home });
  expect(third.output()).toContain('window-state.json.damaged');
  const [copyPath = ''] = globSync(`${stateFile}.damaged-*`);
  expect(readFileSync(copyPath, 'utf8')).toBe('{"bounds":');
  await third.shell.getByText(`A copy is kept at ${copyPath}`).waitFor();

  // Damage found while the shell is open joins the notice.
  const permissionsFile = join(third.userData, '.kivostrell', 'app-permissions.json');
  await third.call('appPermissionsList', 'demo');
  await third.shell.getByText(`The file is still at ${permissionsFile}`).waitFor();
  await checkScreen(third, 'damaged-files');
  await third.call('appPermissionsSet', 'demo', 'network', false);
  await third.shell.getByText(`A copy is kept at ${permissionsFile}.damaged-`).waitFor();
  expect(await third.shell.getByText('no permissions for now').count()).toBe(0);
  await third.shell.getByRole('button', { name: 'Got it' }).click();
  await expect.poll(() => third.call('listDamagedFiles')).toEqual([]);
  await third.close();
});

test("stored data outlasts the loss of the browser's list of installed apps", async () => {
  // In a blank frame, the storage is the browser's own.
  const note =
    "document.body.appendChild(document.createElement('iframe')).contentWindow.localStorage.note";
  const first = await openDesktop();
  await first.shell.evaluate(`${note} = 'kept'`);
  await first.close({ keepsHome: true });
  const list = join(first.userData, 'web-profile/Default/Sync Data');
  rmSync(list, { recursive: true });
  const second = await openDesktop({ home: first.home });
  onTestFinished(async () => void (await second.close()));
  expect(await second.shell.evaluate(note)).toBe('kept');
  expect(await second.call('listDamagedFiles')).toEqual([]);
  await second.close({ keepsHome: true });

  // A crash leaves no inventory, so nothing shows the loss before the window fails to open.
  rmSync(list, { recursive: true });
  rmSync(join(first.userData, 'state-inventory.json'));
  const failing = startProgram(first.home);
  await once(failing.program, 'close');
  expect(failing.output()).toContain('Start the program again to repair it');
  const repaired = await openDesktop({ home: first.home });
  onTestFinished(async () => void (await repaired.close()));
  expect(await repaired.shell.evaluate(note)).toBe('kept');
});

test('two simultaneous starts open a single window', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const starts = [startProgram(home), startProgram(home)];
  const ends = starts.map((start) => once(start.program, 'exit').then(() => start));
  const told = await Promise.race(ends);
  expect([told.program.exitCode, told.output()]).toEqual([
    0,
    expect.stringContaining('already running'),
  ]);

  const first = starts.find((start) => start !== told) as (typeof starts)[0];
  onTestFinished(() => endProgram(first.program));
  const relay = await vi.waitUntil(() => findRelay(first.relayFile));
  const browser = await connectBrowser(relay.address);
  const pages = () => browser.contexts()[0]?.pages() ?? [];
  const findShell = () => pages().find((page) => page.url().includes('kivoshell'));
  await expect.poll(findShell).toBeTruthy();
  await findShell()?.locator('#root > *').first().waitFor({ state: 'attached' });
  expect(pages().length, 'the page and its window').toBe(2);
  await browser.close();
});

test('however it is ended, the program leaves no process behind', async () => {
  const ways: [string, (desktop: OpenDesktop) => void, exit: [number | null, string | null]][] = [
    ['Ctrl+C', ({ program }) => program.kill('SIGINT'), [0, null]],
    ['a killed browser', ({ home }) => process.kill(browserOf(home), 'SIGKILL'), [0, null]],
    ['a killed main process', ({ program }) => program.kill('SIGKILL'), [null, 'SIGKILL']],
  ];
  await Promise.all(
    ways.map(async ([name, end, exit]) => {
      const desktop = await openDesktop();
      // The app builder's server outlives a crash, for the next start.
      await desktop.call('ensureSdkIframeServer');
      const ended = once(desktop.program, 'exit');
      end(desktop);
      // A user opens the program again at once. It waits for the old one and its browser to end.
      const next = name === 'a killed browser' ? undefined : openDesktop({ home: desktop.home });
      expect(await ended, name).toEqual(exit);
      await (await next)?.close({ keepsHome: true });
      await expectNoProcess(desktop.home);
      await desktop.close();
    }),
  );
});

test('a start that cannot succeed says what to do', async () => {
  const cases: [string, NodeJS.ProcessEnv, string][] = [
    ['no browser', { KIVOSTRELL_BROWSER: '/nowhere/chromium' }, 'There is no browser at /nowhere'],
    ['a browser that ends', { KIVOSTRELL_BROWSER: '/bin/false' }, 'The browser that draws'],
  ];
  for (const [name, env, message] of cases) {
    const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
    const { program, output } = startProgram(home, { env: env as Record<string, string> });
    onTestFinished(async () => {
      await endProgram(program);
      rmSync(home, { recursive: true, force: true });
    });
    await once(program, 'exit');
    expect([program.exitCode, output()], name).toEqual([1, expect.stringContaining(message)]);
  }
});

interface Found {
  pid: number;
  command: string;
}

function processesOf(home: string): Found[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((name) => ({ pid: Number(name), command: readCommand(name) }))
    .filter(({ command }) => command.includes(home));
}

function readCommand(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8') + readFileSync(`/proc/${pid}/environ`);
  } catch {
    return '';
  }
}

function browserOf(home: string): number {
  const isMain = ({ command }: Found) =>
    command.includes('--remote-debugging-pipe') && !command.includes('--type=');
  return processesOf(home).find(isMain)?.pid ?? 0;
}

async function expectNoProcess(home: string): Promise<void> {
  await expect.poll(() => processesOf(home)).toEqual([]);
}
