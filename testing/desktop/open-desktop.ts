// Starts the whole desktop, unseen and on folders of its own, and drives its shell page.
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type DesktopRemote, readRelay } from '@kivostrell/desktop-runtime/testing';
import { type Browser, chromium, type Page } from 'playwright-core';

export interface OpenDesktop {
  /** The person's home folder. */
  home: string;
  userData: string;
  page: Page;
  /** Answers dialogs and whatever else shows outside of the pages. */
  remote: DesktopRemote;
  close(): Promise<void>;
}

export async function openDesktop(): Promise<OpenDesktop> {
  const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
  const userData = join(home, 'user-data');
  const relayFile = join(home, 'relay.json');
  mkdirSync(userData);
  const program = spawn(process.execPath, ['main/index.ts', '--unseen'], {
    env: {
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      KIVOSTRELL_USER_DATA_DIR: userData,
      KIVOSTRELL_TEST_RELAY: relayFile,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let output = '';
  program.stdout.on('data', (text) => (output += text));
  program.stderr.on('data', (text) => (output += text));
  let browser: Browser | undefined;
  const close = async () => {
    await browser?.close();
    await end(program);
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  };

  try {
    await until(() => existsSync(relayFile));
    const remote = readRelay(relayFile);
    browser = await chromium.connectOverCDP(remote.address);
    const page = await until(() => findShellPage(browser as Browser));
    await page.waitForFunction('window.desktopAPI');
    return { home, userData, page, remote, close };
  } catch (error) {
    await close();
    throw new Error(`The desktop did not open: ${(error as Error).message}\n${output}`);
  }

  async function until<T>(look: () => T | undefined | false): Promise<T> {
    const end = Date.now() + 30_000;
    while (Date.now() < end && program.exitCode === null) {
      const found = look();
      if (found) return found;
      await wait(20);
    }
    throw new Error(program.exitCode === null ? 'it took too long' : 'the program ended');
  }
}

function findShellPage(browser: Browser): Page | undefined {
  const pages = browser.contexts().flatMap((context) => context.pages());
  return pages.find((page) => /kivoshell.*\/index\.html/.test(page.url()));
}

async function end(program: ChildProcess): Promise<void> {
  if (program.exitCode !== null || program.signalCode !== null) return;
  const ended = new Promise((resolve) => program.once('exit', resolve));
  program.kill('SIGTERM');
  const killing = setTimeout(() => program.kill('SIGKILL'), 15_000);
  await ended;
  clearTimeout(killing);
}
