// Runs one preset in a desktop of its own, under a time limit.
import { once } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { endTreeNow, startTree } from '@kivostrell/node-kit/process-tree';
import { readOutcome, SKIP_STATUS } from './outcome.ts';

function exit(status: number, message: string): never {
  console.error(`[harness] ${message}`);
  process.exit(status);
}

const [preset, outfile, timeoutOption = ''] = process.argv.slice(2);
if (!preset || !outfile) exit(2, 'usage: harness <preset> <outfile> [--timeout=ms]');
const timeoutMs = Number(timeoutOption.replace('--timeout=', '')) || 30_000;
const folder = resolve(import.meta.dirname, 'presets', preset.replace(/^smoke-\d+-|\.kivo$/g, ''));
if (!existsSync(folder)) exit(SKIP_STATUS, `preset not found: ${preset}`);
const metadata = join(folder, 'kivo.json');
if (!existsSync(metadata)) exit(SKIP_STATUS, `preset metadata missing: ${metadata}`);

const driver = startTree(process.execPath, [join(import.meta.dirname, 'driver.ts')], {
  env: {
    ...process.env,
    KIVOSTRELL_SMOKE_OUTFILE: outfile,
    KIVOSTRELL_SMOKE_PRESET: folder,
    KIVOSTRELL_SMOKE_TIMEOUT: `${timeoutMs}`,
    KIVOSTRELL_ALLOW_DEV_HMAC_KEY: 'true',
  },
});
for (const output of [driver.stdout, driver.stderr]) {
  if (process.env.KIVOSTRELL_SMOKE_DEBUG === '1') output.pipe(process.stderr);
  else output.resume();
}
const timer = setTimeout(() => {
  if (!readOutcome(outfile)) writeFileSync(outfile, '{"status":"fail","reason":"timeout"}');
  void endTreeNow(driver);
}, timeoutMs);
const [status] = await once(driver, 'exit');
clearTimeout(timer);
process.exitCode = status ?? 1;
