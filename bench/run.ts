// `npm run bench` runs all benchmarks, `npm run bench NAME` one. Every file in this folder with a
// default export is a benchmark; there is no list to register it in.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { BenchmarkResult } from './compare.ts';

const folder = fileURLToPath(new URL('.', import.meta.url));
const names = readdirSync(folder)
  .filter((file) => file.endsWith('.ts') && file !== 'run.ts')
  .filter((file) => /^export default /m.test(readFileSync(folder + file, 'utf8')))
  .map((file) => file.slice(0, -3));

const [name] = process.argv.slice(2);
if (name === undefined) {
  // One process each, so that they share no heap or caches.
  const run = (one: string) =>
    spawnSync(process.execPath, [process.argv[1] ?? '', one], { stdio: 'inherit' });
  process.exitCode = names.map(run).some(({ status }) => status !== 0) ? 1 : 0;
} else if (names.includes(name)) {
  const { default: measure } = await import(`./${name}.ts`);
  const { ratio, goal, details }: BenchmarkResult = await measure();
  for (const line of details) console.log(`  ${line}`);
  console.log(`${name}: ${ratio.toFixed(2)} (goal ${goal.toFixed(2)})`);
  process.exit();
} else {
  console.error(`There is no benchmark "${name}". Benchmarks: ${names.join(', ')}.`);
  process.exit(2);
}
