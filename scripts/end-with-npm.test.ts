import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

const watched = `
  const { endWithNpm } = await import(${JSON.stringify(fileURLToPath(new URL('./end-with-npm.ts', import.meta.url)))});
  process.once('SIGTERM', () => { console.log('shut down'); process.exit(); });
  endWithNpm();
  console.log(process.ppid);
  setTimeout(() => {}, 60_000);
`;

test('the program ends when npm, or the shell below it, is gone', async () => {
  for (const gone of ['npm', 'shell']) {
    // Mimics npm: the script runs in its own shell, with its name in the environment.
    const npm = spawn('sh', [
      '-c',
      `npm_lifecycle_event=start sh -c '"$0" -e "$1"; true' "$0" "$1"; true`,
      process.execPath,
      watched,
    ]);
    const [shell] = await once(npm.stdout, 'data');
    const more = once(npm.stdout, 'data');
    process.kill(gone === 'npm' ? (npm.pid ?? 0) : Number(shell), 'SIGKILL');
    expect(String(await more), gone).toBe('shut down\n');
  }
});
