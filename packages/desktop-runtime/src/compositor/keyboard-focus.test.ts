// The keyboard of a real window. No test runner is attached, since it would emulate the focus.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type Page, startDesktop } from '../index.ts';
import { launchBrowser } from '../launch.ts';
import type { Window } from '../window.ts';

const PAGE = `<!doctype html><body style="margin: 0">
  <input id="field" style="position: fixed; inset: 0; width: 100%; height: 100%">`;

test('menus, dialogs and views that go leave the keyboard where the user has put it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-keyboard-'));
  const launch = launchBrowser({ profileFolder: folder, schemes: ['kivostrell'], headless: true });
  const messages = { call: () => {}, send: () => {} };
  const desktop = startDesktop({ name: 'Test', launch, messages, exit: () => {} });
  onTestFinished(async () => {
    await desktop.quit();
    rmSync(folder, { recursive: true, force: true });
  });
  desktop.defaultSession.handleScheme(
    'kivostrell',
    () => new Response(PAGE, { headers: { 'content-type': 'text/html' } }),
  );
  desktop.setApplicationMenu([{ label: 'First', items: [{ role: 'about' }] }]);
  const window = desktop.createWindow({ hasTitleStrip: true });
  await window.page.load('kivostrell://shell/');
  const view = desktop.createView();
  window.addView(view);
  view.setBounds({ x: 300, y: 100, width: 300, height: 300 });
  await view.page.load('kivostrell://apps/a/');

  const { compositor } = window as Window;
  const read = async (expression: string) => {
    const answer = await compositor.command('Runtime.evaluate', { expression, awaitPromise: true });
    return answer.result.value;
  };
  const click = async (x: number, y: number) => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      const button = { button: 'left', clickCount: 1 };
      await compositor.command('Input.dispatchMouseEvent', { type, x, y, ...button });
    }
  };
  const press = async (key: string, text?: string) => {
    const windowsVirtualKeyCode = { Enter: 13, Escape: 27 }[key];
    const common = { key, windowsVirtualKeyCode };
    await compositor.command('Input.dispatchKeyEvent', { type: 'keyDown', text, ...common });
    await compositor.command('Input.dispatchKeyEvent', { type: 'keyUp', ...common });
  };
  const fieldOf = (page: Page) => page.run<string>('field.value');
  const hasFocus = (page: Page) => page.run<boolean>('document.hasFocus()');

  const openers: [name: string, open: () => unknown, selector: string, key: string][] = [
    ['menu', () => click(60, 14), '.menu', 'Escape'],
    ['message box', () => desktop.dialogs.message({ message: 'Done' }, window), 'dialog', 'Enter'],
    ['alert', () => view.page.run("setTimeout(() => alert('Done'))"), 'dialog', 'Enter'],
  ];
  for (const [index, [message, open, selector, key]] of openers.entries()) {
    // The click moves the keyboard, but leaves the window's page as the active element.
    window.page.focus();
    await expect.poll(() => hasFocus(window.page), { message }).toBe(true);
    // Until the view has painted, clicks go to the page below.
    await expect
      .poll(() => click(450, 250).then(() => hasFocus(view.page)), { message })
      .toBe(true);
    open();
    const isOpen = () => read(`!!document.querySelector('${selector}')`);
    await expect.poll(isOpen, { message }).toBe(true);
    await expect
      .poll(() => read(`!!document.activeElement.closest('${selector}')`), { message })
      .toBe(true);
    await press(key, key === 'Enter' ? '\r' : undefined);
    await expect.poll(isOpen, { message }).toBe(false);
    await expect.poll(() => hasFocus(view.page), { message }).toBe(true);
    await press('x', 'x');
    await expect.poll(() => fieldOf(view.page), { message }).toBe('x'.repeat(index + 1));
  }

  // The click leaves the view as the active element.
  const leavings: [name: string, leave: () => unknown][] = [
    ['hidden', () => view.setVisible(false)],
    ['removed', () => window.removeView(view)],
  ];
  for (const [index, [message, leave]] of leavings.entries()) {
    view.setVisible(true);
    view.page.focus();
    await expect.poll(() => hasFocus(view.page), { message }).toBe(true);
    await click(100, 300);
    await expect.poll(() => hasFocus(window.page), { message }).toBe(true);
    leave();
    const shown = `document.querySelectorAll('.view:not([inert])').length`;
    await expect.poll(() => read(shown), { message }).toBe(1);
    // An inert element loses the focus when the next frame is rendered.
    await read('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))');
    await press('y', 'y');
    await expect.poll(() => fieldOf(window.page), { message }).toBe('y'.repeat(index + 1));
  }
});
