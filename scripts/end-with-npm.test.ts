import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

const watched = `
  const { endWithNpm } = await import(${JSON.stringify(fileURLToPath(new URL('./end-with-npm.ts', import.meta.url)))});
  process.once('SIGTERM', () => { console.log('ended in order'); process.exit(); });
  endWithNpm();
  console.log(process.ppid);
  setTimeout(() => {}, 20_000);
`;

test('the program ends when npm, or the shell below it, is gone', async () => {
  for (const gone of ['npm', 'shell']) {
    // As npm does it: a shell of its own for the script, whose environment names the script.
    const npm = spawn('sh', [
      '-c',
      `npm_lifecycle_event=start sh -c '"$0" -e "$1"; true' "$0" "$1"; true`,
      process.execPath,
      watched,
    ]);
    const [shell] = await once(npm.stdout, 'data');
    const more = once(npm.stdout, 'data');
    process.kill(gone === 'npm' ? (npm.pid ?? 0) : Number(shell), 'SIGKILL');
    expect(String(await more), gone).toBe('ended in order\n');
  }
});
