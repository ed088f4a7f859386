import { spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Makes a copy of an app with 2,000 files (50 MB) in 40 folders. */
export function makeLargeCopy(folder: string): void {
  for (let number = 0; number < 2_000; number++) {
    const inner = join(folder, `folder${number % 40}`);
    if (number < 40) mkdirSync(inner, { recursive: true });
    writeFileSync(join(inner, `${number}.bin`), randomBytes(25_000));
  }
}

/** The folder also serves as the program's user-data folder. */
export async function inTemporaryFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'kivostrell-bench-'));
  const userData = process.env.KIVOSTRELL_USER_DATA_DIR;
  process.env.KIVOSTRELL_USER_DATA_DIR = folder;
  try {
    return await work(folder);
  } finally {
    process.env.KIVOSTRELL_USER_DATA_DIR = userData ?? '';
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Milliseconds that a shell command takes; `$1` and so on are the arguments. */
export function timeShell(line: string, ...args: string[]): number {
  const start = performance.now();
  const { status, stderr } = spawnSync('sh', ['-c', line, 'sh', ...args]);
  if (status !== 0) throw new Error(`${line}: ${stderr}`);
  return performance.now() - start;
}

export const sumsOfFolder = 'find "$1" -type f -print0 | xargs -0 sha256sum';
