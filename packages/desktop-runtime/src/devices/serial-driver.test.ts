import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { createSerialDriver } from './serial-driver.ts';

test.runIf(process.platform === 'linux')(
  'every read of an unplugged port fails, also one that begins later',
  async () => {
    // `script` holds the other end of a terminal, which vanishes with it.
    // Its shell would warn of a locale that is not installed before it names the terminal.
    const env = { ...process.env, LC_ALL: 'C' };
    const terminal = spawn('script', ['-qc', 'tty; exec sleep 600', '/dev/null'], { env });
    onTestFinished(() => void terminal.kill('SIGKILL'));
    const path = `${await once(terminal.stdout, 'data')}`.trim();
    const { methods, close } = await createSerialDriver(path).open(path, { baudRate: 9600 });
    const waiting = expect(methods.read?.()).rejects.toThrow();
    terminal.kill('SIGKILL');
    await waiting;
    await expect(methods.read?.()).rejects.toThrow();
    await close();
  },
);
