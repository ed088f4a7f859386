// One open database. `node:sqlite` is synchronous and can't be interrupted, so statements run in a
// child process that is killed when one of them takes too long.
import { type ChildProcess, fork } from 'node:child_process';
import type { DamagedFile } from '../../contracts/ipc/shell-window.ts';
import { reportDamagedFile } from '../core/damage-reports.ts';
import type { Statement, StatementOutcome } from './database-worker.ts';

interface Pending {
  statement: Statement;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

export class StatementTimeoutError extends Error {}

const idleMs = 120_000;
/** For what is left to do when the program ends. The process also ends by itself this long after its parent. */
const lastWorkMs = 2000;
/** On a slow computer, a new process may need this long before it can work. */
const startMs = 10_000;

export class DatabaseProcess {
  /** Resolves once the process has released the database's files. */
  readonly exited: Promise<void>;
  readonly #started = Promise.withResolvers<void>();
  readonly #child: ChildProcess;
  /** The first one is running. */
  readonly #queue: Pending[] = [];
  readonly #timeLimit: NodeJS.Timeout;
  readonly #idleLimit: NodeJS.Timeout;
  #isInTransaction = false;
  #isOpen = true;

  constructor(path: string, timeLimitMs: number, maxTransactionMs: number) {
    this.#child = fork(
      new URL('./database-worker.ts', import.meta.url),
      [path, `${maxTransactionMs}`],
      {
        execArgv: ['--no-warnings'],
        serialization: 'advanced',
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
        windowsHide: true,
      },
    );
    this.#child.on('message', (message: StatementOutcome | DamagedFile | 'started') => {
      if (message === 'started') this.#started.resolve();
      else if ('kind' in message) reportDamagedFile(message);
      else this.#finish(message);
    });
    this.exited = new Promise((resolve) => {
      const onGone = () => {
        this.#stop(new Error('The database process ended unexpectedly'));
        resolve();
      };
      this.#child.on('exit', onGone).on('error', onGone);
    });
    this.#timeLimit = setTimeout(() => {
      if (this.#queue.length === 0) return;
      this.#stop(new StatementTimeoutError(`SQL statement timed out after ${timeLimitMs}ms`));
    }, timeLimitMs).unref();
    this.#idleLimit = setTimeout(() => {
      if (this.#queue.length === 0 && !this.#isInTransaction) void this.close();
    }, idleMs).unref();
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get isInTransaction(): boolean {
    return this.#isOpen && this.#isInTransaction;
  }

  /** Statements run one at a time, in order. */
  run(statement: Statement): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#queue.push({ statement, resolve, reject }) === 1) this.#startNext();
    });
  }

  /** Unfinished statements fail, and an open transaction is rolled back. */
  close(): Promise<void> {
    this.#stop(new Error('The database was closed'));
    return this.exited;
  }

  /** For the program's end: the statements still run, if they take no longer than a moment. */
  finish(): Promise<void> {
    if (!this.#isOpen) return this.exited;
    const pending = this.#queue.splice(0);
    for (const { statement } of pending.slice(1)) this.#child.send(statement);
    this.#markClosed();
    for (const { reject } of pending) reject(new Error('The database was closed'));
    const killIn = (ms: number) => setTimeout(() => this.#child.kill('SIGKILL'), ms).unref();
    killIn(startMs);
    // A process that is disconnected before it has started loses what it was sent.
    void this.#started.promise.then(() => {
      if (this.#child.connected) this.#child.disconnect();
      killIn(lastWorkMs);
    });
    return this.exited;
  }

  #startNext(): void {
    const [next] = this.#queue;
    if (!next) return;
    this.#timeLimit.refresh();
    this.#child.send(next.statement);
  }

  #finish({ result, error, isInTransaction }: StatementOutcome): void {
    if (!this.#isOpen) return;
    const finished = this.#queue.shift();
    this.#isInTransaction = isInTransaction;
    if (error === undefined) finished?.resolve(result);
    else finished?.reject(new Error(error));
    this.#idleLimit.refresh();
    this.#startNext();
  }

  /** Queued statements fail too: they may belong to a transaction that is now lost. */
  #stop(reason: Error): void {
    if (!this.#isOpen) return;
    this.#markClosed();
    if (this.#queue.length > 0) this.#child.kill('SIGKILL');
    else if (this.#child.connected) this.#child.disconnect();
    for (const { reject } of this.#queue.splice(0)) reject(reason);
  }

  #markClosed(): void {
    this.#isOpen = false;
    clearTimeout(this.#timeLimit);
    clearTimeout(this.#idleLimit);
  }
}
