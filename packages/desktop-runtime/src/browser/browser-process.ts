import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { StartFailure } from '../failure.ts';
import type { ChildProcessGone } from '../interface.ts';
import { parseProcessLoss } from './lost-processes.ts';
import { Connection } from './protocol.ts';

/** On a busy machine the browser can take many seconds to write the last changes of its storage. */
const CLOSE_TIMEOUT_MS = 20_000;

export interface BrowserExit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

/** The browser's child process and the protocol connection to it. */
export class BrowserProcess {
  readonly connection: Connection;
  readonly exited: Promise<BrowserExit>;
  /** Rejects if the browser exits before its first response. */
  readonly answered: Promise<void>;
  userAgent = '';
  onProcessGone: (gone: ChildProcessGone) => void = () => {};
  #child: ChildProcess;
  #lastLine = '';

  constructor(program: string, flags: readonly string[], env: NodeJS.ProcessEnv) {
    this.#child = spawn(program, flags, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // A separate process group: Ctrl+C reaches only this process, which then closes the browser
      // cleanly.
      detached: process.platform !== 'win32',
      env,
    });
    const [, , errors, output, input] = this.#child.stdio;
    createInterface(errors as Readable).on('line', (line) => {
      if (line.trim()) this.#lastLine = line;
      const gone = parseProcessLoss(line);
      if (gone) this.onProcessGone(gone);
    });
    this.connection = new Connection(input as Readable, output as Writable);
    this.exited = new Promise((resolve) => {
      this.#child.once('error', () => resolve({ code: -1, signal: null }));
      this.#child.once('exit', (code, signal) => resolve({ code, signal }));
    });
    this.exited.then(() => this.connection.close());
    this.answered = Promise.race([
      this.connection.browser.send('Browser.getVersion').then(
        ({ userAgent }) => {
          this.userAgent = userAgent;
        },
        () => this.#failure(),
      ),
      this.#failure(),
    ]);
    // Avoids an unhandled rejection when no caller awaits it.
    this.answered.catch(() => {});
  }

  async #failure(): Promise<never> {
    const { code, signal } = await this.exited;
    // With these codes the browser deferred to another instance on the profile, or found it locked.
    if (code === 0 || code === 21) {
      throw new StartFailure(
        'PROFILE_BUSY',
        'Another program still uses the profile of the windows. End the "chromium" processes that an ' +
          'earlier run has left behind, then start again.',
      );
    }
    throw new StartFailure(
      'BROWSER_FAILED',
      `The browser that draws the windows ended at once (${signal ?? `code ${code}`}). ${this.#lastLine}`.trim(),
    );
  }

  /** Closes the browser gracefully; after the timeout its whole process group is killed. */
  async end(): Promise<void> {
    this.connection.browser.post('Browser.close');
    const timer = setTimeout(() => this.kill(), CLOSE_TIMEOUT_MS);
    await this.exited;
    clearTimeout(timer);
  }

  kill(): void {
    const { pid } = this.#child;
    if (pid === undefined || this.#child.exitCode !== null) return;
    try {
      // The process group contains only the browser and its children.
      if (process.platform === 'win32') this.#child.kill('SIGKILL');
      else process.kill(-pid, 'SIGKILL');
    } catch {}
  }
}
