// Runs the real command-line tool as a child process.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const kivoappScript = fileURLToPath(
  new URL('../packages/kivostrell-cli/cli.mjs', import.meta.url),
);

/** The environment of a user with this home folder, as `openDesktop` lays it out. */
export const kivoappEnv = (home: string) => ({
  ...process.env,
  HOME: home,
  USERPROFILE: home,
  KIVOSTRELL_DISCOVERY_PATH: join(home, 'user-data', 'cli-bridge.json'),
});

/** `output` grows while the tool runs; `ended` has the whole of it. */
export function startKivoapp(home: string, args: string[], env: Record<string, string> = {}) {
  const child = spawn(process.execPath, [kivoappScript, ...args], {
    cwd: home,
    env: { ...kivoappEnv(home), ...env },
  });
  const output = { stdout: '', stderr: '' };
  for (const name of ['stdout', 'stderr'] as const) {
    child[name].setEncoding('utf8').on('data', (text: string) => {
      output[name] += text;
    });
  }
  const ended = once(child, 'close').then(([code]) => ({ code: code as number | null, ...output }));
  return { child, output, ended };
}

export const runKivoapp = (...args: Parameters<typeof startKivoapp>) => startKivoapp(...args).ended;

/** The `data` of what `--json` printed. Throws with the tool's error if it failed. */
export function dataOf({ code, stdout, stderr }: Awaited<ReturnType<typeof runKivoapp>>) {
  if (code !== 0) throw new Error(`kivoapp exited with ${code}: ${stderr}`);
  return JSON.parse(stdout.trimEnd().split('\n').at(-1) ?? '').data;
}
