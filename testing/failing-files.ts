// Fault injection: interrupts an operation at its first file access, then at its second, and so on.
// A test supplies three functions:
//
//   await stopAtEveryFileOperation({
//     prepare: () => installSampleApp(), // in an empty user-data folder
//     run: () => updateSampleApp(), // may fail, must end
//     check: async () => { … }, // the next start, and what must hold after it
//   });
//
// The functions of `node:fs` are wrapped in the process of the test, so the program needs no
// hooks for it. Import this file before the modules under test.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * `killed`: the process ends there, in the middle of a write. `disk-full`: from there on nothing that
 * takes space succeeds. `disk-error`: this one operation fails, reads included.
 */
type Fault = 'killed' | 'disk-full' | 'disk-error';

interface Stop {
  fault: Fault;
  /** The function and its path. */
  operation: string;
}

interface Stoppable {
  prepare(): unknown;
  run(): unknown;
  check(stop: Stop): unknown;
  faults?: readonly Fault[];
}

/** Returns the number of interruptions. */
export async function stopAtEveryFileOperation(stoppable: Stoppable): Promise<number> {
  const { prepare, run, check, faults = ['killed', 'disk-full', 'disk-error'] } = stoppable;
  let stops = 0;
  for (const fault of faults) {
    for (let number = 1; ; number++) {
      const operation = await inOwnFolder(async (folder) => {
        await prepare();
        const name = (await stopAt(fault, number, run))?.replaceAll(folder, '');
        try {
          if (name) await check({ fault, operation: name });
        } catch (cause) {
          throw new Error(`${fault} at file operation ${number}, ${name}: ${cause}`, { cause });
        }
        return name;
      });
      if (!operation) break;
      stops++;
    }
  }
  return stops;
}

async function inOwnFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const userData = process.env.KIVOSTRELL_USER_DATA_DIR;
  // Prefer a RAM disk: a real one takes five times as long.
  const parent = fs.existsSync('/dev/shm') ? '/dev/shm' : tmpdir();
  const folder = fs.mkdtempSync(join(parent, 'failing-files-'));
  process.env.KIVOSTRELL_USER_DATA_DIR = folder;
  isSimulating = true;
  try {
    return await work(folder);
  } finally {
    isSimulating = false;
    process.env.KIVOSTRELL_USER_DATA_DIR = userData;
    // Windows keeps a deleted file for as long as somebody has it open.
    fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Returns the interrupted file operation, or undefined if the run finished before it. */
async function stopAt(
  fault: Fault,
  countdown: number,
  run: () => unknown,
): Promise<string | undefined> {
  const stopping: Plan = { fault, countdown };
  plan = stopping;
  try {
    await run();
  } catch {
    // What matters is what the next start finds.
  } finally {
    plan = undefined;
  }
  return stopping.stoppedAt;
}

interface Plan {
  fault: Fault;
  countdown: number;
  stoppedAt?: string;
}

type Kind = 'reads' | 'changes' | 'grows' | 'writes';
type AnyFunction = (this: unknown, ...args: unknown[]) => unknown;
type Functions = Record<string, AnyFunction>;

let plan: Plan | undefined;
/** Between `prepare` and the end of `check`: power loss is not simulated, so syncs are skipped. */
let isSimulating = false;
/** `node:fs` functions call each other; only the outermost call counts. */
let isInside = false;

/** Does the operation, or fails as planned; a write that fails may have written a part. */
function attempt(kind: Kind, name: string, args: unknown[], real: AnyFunction): unknown {
  if (isInside) return real(...args);
  isInside = true;
  try {
    const wasStopped = plan?.stoppedAt !== undefined;
    const error = planned(kind, `${name} ${args[0]}`);
    if (!error) return real(...args);
    if (kind === 'writes' && !wasStopped) real(args[0], firstHalf(args[1]));
    throw error;
  } finally {
    isInside = false;
  }
}

function planned(kind: Kind, operation: string): Error | undefined {
  if (!plan) return undefined;
  const { fault } = plan;
  const isReached = {
    killed: kind !== 'reads',
    'disk-full': kind === 'grows' || kind === 'writes',
    'disk-error': true,
  }[fault];
  if (!isReached || --plan.countdown > 0) return undefined;
  if (plan.stoppedAt !== undefined && fault === 'disk-error') return undefined;
  plan.stoppedAt ??= operation;
  const code = { killed: 'KILLED', 'disk-full': 'ENOSPC', 'disk-error': 'EIO' }[fault];
  return Object.assign(new Error(`${code}: ${operation}`), { code });
}

function firstHalf(data: unknown): unknown {
  return typeof data === 'string' || data instanceof Uint8Array
    ? data.slice(0, data.length / 2)
    : '';
}

const kinds: Record<Kind, string> = {
  reads: 'readFile readdir readlink stat lstat',
  changes: 'rename rm rmdir unlink utimes chmod truncate',
  grows: 'mkdir mkdtemp copyFile cp symlink link',
  writes: 'writeFile appendFile',
};

const callbackForms = fs as unknown as Functions;
const promiseForms = fs.promises as unknown as Functions;

for (const [kind, names] of Object.entries(kinds) as [Kind, string][]) {
  for (const name of names.split(' ')) wrapAllForms(kind, name);
}
wrap(
  callbackForms,
  'openSync',
  (real) =>
    (...args) =>
      attempt(openKind(args), 'open', args, real),
);
wrap(
  callbackForms,
  'writeSync',
  (real) =>
    (...args) =>
      attempt('writes', 'write', args, real),
);
for (const name of ['fsyncSync', 'fdatasyncSync']) {
  wrap(callbackForms, name, (real) => (...args) => {
    return attempt('changes', 'sync', args, isSimulating ? () => {} : real);
  });
}
wrap(promiseForms, 'open', (real) => async (...args) => {
  return isSimulating ? makeHandle(fs.openSync(...(args as [string, string]))) : real(...args);
});
wrap(callbackForms, 'open', (real) => failFirst(real, openKind));
wrap(callbackForms, 'write', (real) => failFirst(real, () => 'writes'));
syncBuiltinESMExports();

/** While a test runs, asynchronous calls run synchronously, which keeps thousands of them fast. */
function wrapAllForms(kind: Kind, name: string): void {
  const realSync = callbackForms[`${name}Sync`] as AnyFunction;
  const later = async (args: unknown[]) => attempt(kind, name, args, realSync);
  wrap(
    callbackForms,
    `${name}Sync`,
    () =>
      (...args) =>
        attempt(kind, name, args, realSync),
  );
  wrap(
    promiseForms,
    name,
    (real) =>
      (...args) =>
        isSimulating ? later(args) : real(...args),
  );
  wrap(callbackForms, name, (real) => (...args) => {
    if (!isSimulating) return real(...args);
    const callback = args.pop() as (error: unknown, result?: unknown) => void;
    later(args).then((result) => callback(null, result), callback);
  });
}

/** The subset of `FileHandle` that our code uses. */
function makeHandle(fd: number): object {
  return {
    fd,
    close: async () => fs.closeSync(fd),
    [Symbol.asyncDispose]: async () => fs.closeSync(fd),
    read: async (buffer: Uint8Array) => ({ bytesRead: fs.readSync(fd, buffer), buffer }),
    readFile: async (encoding: 'utf8') => fs.readFileSync(fd, { encoding }),
    stat: async () => fs.fstatSync(fd),
    sync: async () => fs.fsyncSync(fd),
    datasync: async () => fs.fdatasyncSync(fd),
    truncate: async (length = 0) => fs.ftruncateSync(fd, length),
    writeFile: async (data: string) => fs.writeFileSync(fd, data),
    appendFile: async (data: string) => fs.appendFileSync(fd, data),
    write: async (data: Uint8Array) => ({ bytesWritten: fs.writeSync(fd, data), buffer: data }),
  };
}

function wrap(forms: Functions, name: string, make: (real: AnyFunction) => AnyFunction): void {
  const real = forms[name];
  if (real) forms[name] = make(real);
}

function openKind(args: unknown[]): Kind {
  return args[1] === undefined || args[1] === 'r' ? 'reads' : 'grows';
}

/** For the callback functions that streams use. */
function failFirst(real: AnyFunction, kindOf: (args: unknown[]) => Kind): AnyFunction {
  return (...args) => {
    const error = planned(kindOf(args), `${real.name} ${args[0]}`);
    if (!error) return real(...args);
    const callback = args.at(-1) as (error: unknown) => void;
    return setImmediate(() => callback(error));
  };
}
