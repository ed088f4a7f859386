// The operations that the user's tab and the agent's private window share.
import { setTimeout as sleep } from 'node:timers/promises';
import { Script } from 'node:vm';
import { callSource } from '@kivostrell/desktop-runtime';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../contracts/message-of.ts';
import { captureBrowserScreenshot } from '../page-debugger/screenshot.ts';
import { DIALOG_GRACE_WINDOW_MS, SCREENSHOT_TIMEOUT_MS } from './limits.ts';
import type { PageDriver } from './page-driver.ts';
import { evaluateCode, measureElement, readContent } from './page-scripts/read.ts';

const MIN_ELEMENT_SCREENSHOT_SIZE = 2;

export function readPage(
  { run }: PageDriver,
  options: { selector?: string; format?: string } = {},
) {
  return run<string>(
    callSource(readContent, options.selector || 'body', options.format === 'html'),
  );
}

export async function evaluate({ run }: PageDriver, code: string): Promise<string> {
  const value = awaitsOutsideFunctions(code)
    ? toText(await run<unknown>(code, { replMode: true, inPageWorld: true }))
    : await run<string>(callSource(evaluateCode, code), { inPageWorld: true });
  await sleep(DIALOG_GRACE_WINDOW_MS);
  return value;
}

const ONLY_READS =
  'PERMISSION_DENIED: once you have read a page, your scripts may only read, and not wait for anything. To change the page, use browser_click, browser_fill, browser_select and browser_keyboard, whose Control and + make it larger.';

/** Runs a script that only reads the page. The browser stops any other before it has done something. */
export async function readByScript({ run }: PageDriver, code: string): Promise<string> {
  // The block keeps the script's names to itself.
  const reading = run<unknown>(`{\n${code}\n}`, {
    throwOnSideEffect: true,
    awaitPromise: false,
    inPageWorld: true,
  });
  const value = await reading.catch((error) => {
    const hasMoreToDo = /Possible side-effect|await is only valid/.test(messageOf(error));
    throw hasMoreToDo ? new Error(ONLY_READS) : error;
  });
  // A promise arrives as an empty object.
  if (toText(value) === '{}') throw new Error(ONLY_READS);
  return toText(value);
}

function awaitsOutsideFunctions(code: string): boolean {
  if (!/\bawait\b/.test(code)) return false;
  try {
    // Only parses the code.
    new Script(code);
    return false;
  } catch {
    return true;
  }
}

const toText = (value: unknown) =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));

/** A PNG in base64, of the viewport or of one element. */
export function takeScreenshot(driver: PageDriver, selector: string | undefined): Promise<string> {
  const image = selector
    ? captureElement(driver, selector)
    : captureBrowserScreenshot(driver.page).then(({ dataBase64 }) => dataBase64);
  const message = `TIMEOUT: browser_screenshot exceeded ${SCREENSHOT_TIMEOUT_MS}ms`;
  return withTimeout(image, SCREENSHOT_TIMEOUT_MS, message);
}

async function captureElement({ page, run }: PageDriver, selector: string): Promise<string> {
  const area = await run<ReturnType<typeof measureElement>>(callSource(measureElement, selector));
  if (!area) throw new Error('ELEMENT_NOT_FOUND: Element not found');
  if (Math.min(area.width, area.height) < MIN_ELEMENT_SCREENSHOT_SIZE) {
    throw new Error('ELEMENT_NOT_VISIBLE: Element has invalid screenshot bounds');
  }
  return Buffer.from(await page.capture({ area, format: 'png' })).toString('base64');
}

/** Check the command with `assertSafeCdpCommand` first. */
export function sendCommand({ page, session }: PageDriver, method: string, params: object) {
  const send = () => session.send<object>(method, params);
  // A real click takes the keyboard, which the user must get back.
  return method.startsWith('Input.') ? page.besideUser(() => page.withFocus(send)) : send();
}

export async function describePage({ page, run }: PageDriver) {
  // The title event may lag behind the document.
  const title = await run<string>('document.title').catch(() => page.title);
  return { title, url: page.url };
}
