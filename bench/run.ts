// `npm run bench` takes all measurements, `npm run bench NAME` one. Each is a file beside this one
// that exports its measurement by default.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Measured } from './in-turns.ts';

const folder = fileURLToPath(new URL('.', import.meta.url));
const names = readdirSync(folder)
  .filter((file) => file.endsWith('.ts') && file !== 'run.ts')
  .filter((file) => /^export default /m.test(readFileSync(folder + file, 'utf8')))
  .map((file) => file.slice(0, -3));

const [name] = process.argv.slice(2);
if (name === undefined) {
  // A process each, so that none finds what another has left in memory.
  const run = (one: string) =>
    spawnSync(process.execPath, [process.argv[1] ?? '', one], { stdio: 'inherit' });
  process.exitCode = names.map(run).some(({ status }) => status !== 0) ? 1 : 0;
} else if (names.includes(name)) {
  const { default: measure } = await import(`./${name}.ts`);
  const { ratio, goal, details }: Measured = await measure();
  for (const line of details) console.log(`  ${line}`);
  console.log(`${name}: ${ratio.toFixed(2)} (goal ${goal.toFixed(2)})`);
  process.exit();
} else {
  console.error(`There is no measurement "${name}". Measurements: ${names.join(', ')}.`);
  process.exit(2);
}
