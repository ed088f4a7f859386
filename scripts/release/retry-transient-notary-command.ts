// Runs a command again when it fails on the network during notarization.
import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../contracts/message-of.ts';

const USAGE =
  'Usage: retry-transient-notary-command [--max N] [--retry-delay-ms N] [--label TEXT] [--clean PATH] -- <command> [args...]';
const TRANSIENT_NOTARY_PATTERN =
  /Failed to notarize via notarytool|HTTPClientError|connectTimeout|abortedUpload|notary-submissions-prod|timed out|network connection/i;
const MAX_CAPTURED_LENGTH = 1_000_000;

function parseOptions(words: string[]) {
  const options = { max: 3, delayMs: 30_000, label: 'command', clean: [] as string[] };
  for (let word = words.shift(); word !== undefined && word !== '--'; word = words.shift()) {
    const [, name, joined] = /^--(max|retry-delay-ms|label|clean)(?:=(.*))?$/s.exec(word) ?? [];
    if (!name) throw new Error(`Unknown option: ${word}`);
    const value = joined ?? words.shift() ?? '';
    const number = value.trim() ? Number(value) : Number.NaN;
    if (name === 'label') options.label = value;
    else if (name === 'clean') options.clean.push(value);
    else if (name === 'max' && Number.isInteger(number) && number >= 1) options.max = number;
    else if (name !== 'max' && Number.isFinite(number) && number >= 0) options.delayMs = number;
    else throw new Error(`Invalid --${name} value: ${value}`);
  }
  const [program, ...args] = words;
  if (!program) throw new Error('Missing command after --');
  return { ...options, program, args };
}

function runOnce(program: string, args: string[]) {
  return new Promise<{ status: number; signal?: string | null; output: string }>((resolve) => {
    const child = spawn(program, args, { stdio: ['inherit', 'pipe', 'pipe'] });
    let output = '';
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8').on('data', (text: string) => {
        process[name].write(text);
        output = (output + text).slice(-MAX_CAPTURED_LENGTH);
      });
    }
    child.on('error', ({ message }) => {
      console.error(message);
      resolve({ status: 1, output: message });
    });
    child.on('close', (status, signal) => resolve({ status: status ?? 1, signal, output }));
  });
}

async function runWithRetries(): Promise<number> {
  const { max, delayMs, label, clean, program, args } = parseOptions(process.argv.slice(2));
  for (let attempt = 1; ; attempt++) {
    for (const path of clean) rmSync(path, { recursive: true, force: true });
    console.log(`-> ${label} attempt ${attempt}/${max}`);
    const { status, signal, output } = await runOnce(program, args);
    if (status === 0 || attempt === max || !TRANSIENT_NOTARY_PATTERN.test(output)) {
      if (signal) console.error(`${label} exited from signal ${signal}`);
      return status;
    }
    console.error(
      `::warning::${label} failed during Apple notarization upload; retrying after transient network error`,
    );
    await sleep(delayMs * attempt);
  }
}

process.exitCode = await runWithRetries().catch((error) => {
  console.error(`${USAGE}\n${messageOf(error)}`);
  return 1;
});
