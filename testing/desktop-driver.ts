// Runs the whole desktop for a test: headless, on folders of its own, with its pages as Playwright
// pages and its native dialogs answered by the test.
//
//   const desktop = await openDesktop();
//   await desktop.shell.getByRole('button', { name: 'Settings' }).click();
//   await desktop.close();
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type DesktopRemote, readRelay } from '@kivostrell/desktop-runtime/testing';
import type { Page } from 'playwright-core';
import type { DesktopApi } from '../contracts/ipc/desktop-api.ts';
import { WEB_PROFILE_FOLDER } from '../main/core/paths.ts';
import { connectBrowser } from './connect-browser.ts';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

export interface OpenOptions {
  /**
   * Reuses the folders of an earlier desktop: `openDesktop({ home: earlier.home })`. With an empty
   * folder, the browser's profile is set up from scratch, as on a user's first start.
   */
  home?: string;
  env?: Record<string, string>;
  /** Feature flags that differ from their defaults. */
  flags?: Record<string, boolean | string>;
  /** By default the user has already accepted the privacy terms. */
  asksForConsent?: boolean;
  /** A package's launcher, to start in place of the checkout. */
  launcher?: string;
  /** Opens a real window on this X display. Headless by default. */
  display?: string;
}

export interface OpenDesktop extends Pick<DesktopRemote, 'address' | 'answer' | 'asked'> {
  /** The page of the desktop's window. */
  shell: Page;
  /** The window as the user sees it: title strip, menus, message boxes and the views of apps. */
  frame: Page;
  /** A screenshot of the whole window, optionally written to a file. */
  screenshot(file?: string): Promise<Buffer>;
  /** Waits for another page, such as an app's view, whose address contains this text. */
  page(address: string): Promise<Page>;
  /** Calls a member of `desktopAPI` in the shell page. */
  call(member: keyof DesktopApi, ...args: unknown[]): Promise<unknown>;
  /** The user's home folder; everything of this desktop is stored below it. */
  home: string;
  userData: string;
  program: ChildProcess;
  /** What the main process has printed so far. */
  output(): string;
  /** A file of the logs folder, such as `boot.log`; empty if it does not exist. */
  log(name: string): string;
  /** Quits and returns the exit code. `keepsHome` leaves the folders for another start. */
  close(options?: { keepsHome?: boolean }): Promise<number | null>;
}

const root = fileURLToPath(new URL('..', import.meta.url));

export async function openDesktop(options: OpenOptions = {}): Promise<OpenDesktop> {
  const home = options.home ?? makeHome();
  const { program, userData, relayFile, output } = startProgram(home, options);
  // `rmSync` silently stops when a process that is still ending deletes a file in the folder too.
  const remove = () => rm(home, { recursive: true, force: true, maxRetries: 5 });
  try {
    const remote = await waitFor(program, () => findRelay(relayFile));
    const browser = await connectBrowser(remote.address);
    const page = (address: string) => {
      const isWanted = (one: Page) => one.url().includes(address);
      return waitFor(program, () => browser.contexts()[0]?.pages().find(isWanted), address);
    };
    const [shell, frame] = await Promise.all([page('kivoshell'), page('isolated-app:')]);
    await shell.locator('#root > *').first().waitFor({ state: 'attached' });
    // Until the shell has learned of the consent, its dialog may be in the way.
    if (!options.asksForConsent)
      await shell.waitForFunction("localStorage['kivostrell-privacy-accepted']");
    return {
      ...remote,
      shell,
      frame,
      page,
      // Playwright's own screenshot of the window page would resize the pages in it.
      screenshot: async (file) => {
        const session = await frame.context().newCDPSession(frame);
        const { data } = await session.send('Page.captureScreenshot');
        await session.detach();
        const image = Buffer.from(data, 'base64');
        if (file) writeFileSync(file, image);
        return image;
      },
      home,
      userData,
      program,
      output,
      call: (member, ...args) =>
        shell.evaluate(
          ([name, values]) => {
            const { desktopAPI } = globalThis as unknown as {
              desktopAPI: Record<string, (...args: unknown[]) => unknown>;
            };
            return desktopAPI[name]?.(...values);
          },
          [member, args] as const,
        ),
      log: (name) => {
        const file = join(userData, 'logs', name);
        return existsSync(file) ? readFileSync(file, 'utf8') : '';
      },
      close: async ({ keepsHome = false } = {}) => {
        await endProgram(program);
        await browser.close();
        if (!keepsHome) await remove();
        return program.exitCode;
      },
    };
  } catch (error) {
    await endProgram(program);
    if (!options.home) await remove();
    throw new Error(`The desktop did not open: ${(error as Error).message}\n${output()}`);
  }
}

/** Empty, except for the browser profile from `profile-template.ts` during a test run. */
export function makeHome(): string {
  const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
  const template = process.env.KIVOSTRELL_TEST_PROFILE;
  const profile = join(home, 'user-data', WEB_PROFILE_FOLDER);
  // With new file times, the browser would redo the compositor's icons and start menu entry.
  if (template) cpSync(template, profile, { recursive: true, preserveTimestamps: true });
  return home;
}

/** Only starts the main process, for tests of unusual or failing starts. */
export function startProgram(home: string, options: OpenOptions = {}) {
  const { env, flags = {}, asksForConsent, launcher, display } = options;
  const userData = join(home, 'user-data');
  const relayFile = join(home, 'relay.json');
  mkdirSync(userData, { recursive: true });
  rmSync(relayFile, { force: true });
  const consentFile = join(userData, 'privacy-consent.json');
  if (!asksForConsent && !existsSync(consentFile)) writeFileSync(consentFile, '{"accepted":true}');
  const args = launcher ? [] : [join(root, 'main', 'launch.mjs')];
  if (!display) args.push('--headless');
  const program = spawn(launcher ?? process.execPath, args, {
    cwd: launcher ? home : root,
    // The IPC channel closes when the test is aborted, and the desktop then quits.
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: {
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      // The tests look for English texts, whatever the system's language.
      LANGUAGE: 'en_US',
      KIVOSTRELL_USER_DATA_DIR: userData,
      KIVOSTRELL_TEST_RELAY: relayFile,
      // No preset apps, unless a test sets this to an empty string.
      KIVOSTRELL_PRESETS_DIR: join(home, 'presets'),
      // Never search this machine for an outside coding agent.
      KIVO_AGENT: 'own',
      KIVOSTRELL_FLAGS: Object.entries(flags)
        .map((pair) => pair.join('='))
        .join(),
      ...(display && { DISPLAY: display }),
      ...env,
    },
  });
  let text = '';
  const keep = (more: Buffer) => {
    text += more;
  };
  program.stdout?.on('data', keep);
  program.stderr?.on('data', keep);
  return { program, userData, relayFile, output: () => text };
}

export async function endProgram(program: ChildProcess): Promise<void> {
  if (program.exitCode !== null || program.signalCode !== null) return;
  const ended = once(program, 'exit');
  program.kill('SIGTERM');
  const limit = setTimeout(() => program.kill('SIGKILL'), WAIT_TIMEOUT_MS);
  await ended;
  clearTimeout(limit);
}

/** Undefined while the file is missing or partly written. */
export function findRelay(file: string): DesktopRemote | undefined {
  try {
    return readRelay(file);
  } catch {
    return undefined;
  }
}

/** Polls until `find` returns something; fails if the program ends first. */
export async function waitFor<T>(
  program: ChildProcess,
  find: () => T | false | undefined,
  what = 'its relay',
  timeoutMs = WAIT_TIMEOUT_MS,
): Promise<T> {
  const deadline = Date.now() + timeoutMs;
  while (program.exitCode === null && program.signalCode === null) {
    const found = find();
    if (found) return found;
    if (Date.now() > deadline) throw new Error(`${what} did not appear in time`);
    await sleep(5);
  }
  throw new Error('the program ended');
}
