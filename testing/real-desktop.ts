// The desktop in a real window, used with a real mouse and keyboard (xdotool). The debugger only reads
// the pages, so a test sees where clicks and keys really go.
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Frame, Locator, Page } from 'playwright-core';
import { type OpenOptions, openDesktop, waitFor } from './desktop-driver.ts';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

const run = promisify(execFile);

/** A virtual screen with a window manager, wide enough for two windows side by side. */
export async function openDisplay(): Promise<{ name: string; close(): void }> {
  const args = ['-displayfd', '3', '-screen', '0', '2700x900x24', '-nolisten', 'tcp'];
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  const [number] = await once(server.stdio[3] as NodeJS.ReadableStream, 'data');
  const name = `:${String(number).trim()}`;
  const manager = spawn('openbox', { env: { ...process.env, DISPLAY: name }, stdio: 'ignore' });
  const programs: ChildProcess[] = [manager, server];
  return { name, close: () => programs.forEach((one) => void one.kill()) };
}

export type RealDesktop = Awaited<ReturnType<typeof openRealDesktop>>;

export async function openRealDesktop(options: OpenOptions & { display: string }) {
  const desktop = await openDesktop(options);
  const { shell, frame, program } = desktop;
  const pages = () => shell.context().pages();
  const windows = () => pages().filter((page) => page.url().startsWith('isolated-app:'));
  const x = async (...args: string[]) => {
    await run('xdotool', args, { env: { ...process.env, DISPLAY: options.display } });
  };
  const clickAt = async (place: number[], button = 1) => {
    await x('mousemove', ...place.map((one) => `${Math.round(one)}`), 'click', `${button}`);
    // Nobody types sooner after a click.
    await sleep(250);
  };

  return {
    ...desktop,
    pages,
    windows,

    async click(target: Locator, button?: 'right'): Promise<void> {
      const [left, top] = await findFreePlace(target);
      const [originLeft, originTop] = await originOf(target.page(), windows());
      await clickAt([originLeft + left, originTop + top], button === 'right' ? 3 : 1);
    },
    /** Types into whatever has the keyboard. */
    type: (text: string, delayMs = 12) => x('type', '--delay', `${delayMs}`, '--', text),
    press: (...keys: string[]) => x('key', '--delay', '30', ...keys),

    /** Presses the X of the window, which the browser draws. */
    closeWindow: async () =>
      clickAt(await frame.evaluate(() => [screenX + outerWidth - 20, screenY + 16])),
    /** Moves a second window, once it is there, to where it covers nothing. */
    async moveAside(): Promise<void> {
      const second = await waitFor(program, () => windows()[1], 'the second window');
      await second.evaluate(() => moveTo(1300, 0));
    },

    /**
     * The page or inline frame of an app, if it is open. While there are several, one is a trial copy
     * in which the agent's change is tested, or one that is closing.
     */
    appFrame(appId: string): Frame | undefined {
      const frames = pages().flatMap((page) => page.frames());
      const found = frames.filter((one) => one.url().includes(`/${appId}/`));
      return found.length === 1 ? found[0] : undefined;
    },
  };
}

/** The element's centre in its page, as soon as a user could click it: it is there, still, and not covered. */
async function findFreePlace(target: Locator): Promise<[number, number]> {
  const deadline = Date.now() + WAIT_TIMEOUT_MS / 4;
  const scroll = () => target.scrollIntoViewIfNeeded();
  // Its page may just be drawing it anew.
  await scroll().catch(scroll);
  for (let last = ''; ; await sleep(50)) {
    const cover = await target.evaluate((element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      const found = document.elementFromPoint(left + width / 2, top + height / 2);
      const isFree = found && (element.contains(found) || found.contains(element));
      return isFree ? '' : (found?.outerHTML.slice(0, 200) ?? 'nothing visible');
    });
    const box = await target.boundingBox();
    if (box && !cover && JSON.stringify(box) === last) {
      return [box.x + box.width / 2, box.y + box.height / 2];
    }
    if (Date.now() > deadline) throw new Error(`${target} moves or is covered by ${cover}`);
    last = JSON.stringify(box);
  }
}

/** Where a page begins on the screen: at its view's place in the window that holds it. */
async function originOf(page: Page, windows: Page[]): Promise<[number, number]> {
  for (const window of windows) {
    const place = await window.evaluate(
      ([url, isWindow]) => {
        const border = (outerWidth - innerWidth) / 2;
        const [left, top] = [screenX + border, screenY + outerHeight - innerHeight - border];
        const views = document.querySelectorAll<HTMLIFrameElement>(
          'controlledframe[data-state=shown]',
        );
        const view = [...views].findLast(({ src }) => new URL(src).origin === url);
        const box = isWindow ? new DOMRect() : view?.getBoundingClientRect();
        return box && ([left + box.x, top + box.y] as [number, number]);
      },
      [new URL(page.url()).origin, page === window] as const,
    );
    if (place) return place;
  }
  throw new Error(`No window shows ${page.url()}.`);
}
