// Runs the build steps whose sources have changed. It is safe to run from several processes at once
// and while a desktop is serving the output.
import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative } from 'node:path';

export interface BuildStep {
  /** The output goes to the folder of this name in the build folder. */
  name: string;
  /** Glob patterns; the step runs again when one of these files changes. */
  sources: string[];
  /** Writes the whole output into an empty folder, or throws. */
  build(outDir: string): Promise<void>;
}

/** Stored beside each step's output. */
interface BuildRecord {
  fingerprint: string;
  /** Files of earlier builds, each with the time at which it was superseded. */
  supersededAtMs: Record<string, number>;
}

/** A desktop that is already open loads the chunks of its own build on demand. */
export const KEEP_SUPERSEDED_MS = 24 * 60 * 60_000;
const LOCK_TIMEOUT_MS = 15 * 60_000;

export async function buildIfChanged(steps: BuildStep[], buildDir = 'build'): Promise<void> {
  const isStale = (step: BuildStep) => {
    const target = join(buildDir, step.name);
    return !existsSync(target) || readRecord(target)?.fingerprint !== fingerprintOf(step);
  };
  if (!steps.some(isStale)) return;
  const unlock = await lockBuild(buildDir);
  try {
    // Checked again: the previous holder of the lock may have built the same sources.
    for (const step of steps) if (isStale(step)) await runStep(step, join(buildDir, step.name));
  } finally {
    unlock();
  }
}

/** Copies a step's current output, without the files of earlier builds. */
export async function copyOutput({ name }: BuildStep, buildDir: string, to: string): Promise<void> {
  const unlock = await lockBuild(buildDir);
  try {
    const output = join(buildDir, name);
    const superseded = readRecord(output)?.supersededAtMs ?? {};
    const filter = (path: string) => !Object.hasOwn(superseded, relative(output, path));
    cpSync(output, join(to, name), { recursive: true, filter });
  } finally {
    unlock();
  }
}

/** SQLite gives us a portable file lock, which the system releases when its holder dies. */
async function lockBuild(buildDir: string): Promise<() => void> {
  const { DatabaseSync } = await import('node:sqlite');
  mkdirSync(buildDir, { recursive: true });
  const database = new DatabaseSync(join(buildDir, 'build.lock'), { timeout: LOCK_TIMEOUT_MS });
  database.exec('BEGIN IMMEDIATE');
  return () => database.close();
}

async function runStep(step: BuildStep, target: string): Promise<void> {
  console.log(`Building ${step.name} …`);
  // Taken first, so that an edit made during the build triggers another one.
  const fingerprint = fingerprintOf(step);
  const staging = `${target}.staging`;
  rmSync(staging, { recursive: true, force: true });
  mkdirSync(staging);
  try {
    await step.build(staging);
    const files = publish(staging, target);
    const record: BuildRecord = { fingerprint, supersededAtMs: prune(target, files) };
    writeFileSync(`${target}.json`, JSON.stringify(record));
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
}

/** Moves each file into place atomically; HTML goes last, since it refers to the others. */
function publish(staging: string, target: string): string[] {
  const rank = (file: string) => Number(file.endsWith('.html'));
  const files = listFiles(staging).sort((one, other) => rank(one) - rank(other));
  mkdirSync(target, { recursive: true });
  for (const file of files) {
    mkdirSync(dirname(join(target, file)), { recursive: true });
    renameSync(join(staging, file), join(target, file));
  }
  return files;
}

/** Deletes files that were superseded long ago and returns the ones that stay for now. */
function prune(target: string, current: string[]): BuildRecord['supersededAtMs'] {
  const known = readRecord(target)?.supersededAtMs;
  const kept: BuildRecord['supersededAtMs'] = {};
  for (const file of new Set(listFiles(target)).difference(new Set(current))) {
    const sinceMs = known?.[file] ?? Date.now();
    if (Date.now() - sinceMs < KEEP_SUPERSEDED_MS) kept[file] = sinceMs;
    else rmSync(join(target, file));
  }
  return kept;
}

function listFiles(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)));
}

function readRecord(target: string): BuildRecord | undefined {
  try {
    return JSON.parse(readFileSync(`${target}.json`, 'utf8'));
  } catch {
    // Never built, or being written right now.
    return undefined;
  }
}

function fingerprintOf({ sources }: BuildStep): string {
  const hash = createHash('sha256');
  for (const path of globSync(sources).sort()) {
    if (/\.test\.tsx?$/.test(path)) continue;
    const stats = statSync(path, { throwIfNoEntry: false });
    if (stats?.isFile()) hash.update(`${path} ${stats.size} ${stats.mtimeMs}\n`);
  }
  return hash.digest('hex');
}
