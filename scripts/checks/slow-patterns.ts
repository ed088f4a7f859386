// Runs each regular expression of the program on long texts that are made to keep it searching. The
// time may grow with the length of a text, but not with its square: pasted text and files are long.
import { globSync, readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { type Token, tokenizer } from 'acorn';
import { transformSync } from 'esbuild';
import { cpuMsOf } from '../../testing/cpu-time.ts';

/** The first shows those whose time grows even faster. */
const LENGTHS = [1_000, 10_000];
/**
 * The CPU time of a search that is known to grow with the square of the length. No pattern of ours takes
 * more than a tenth, so that the verdict doesn't depend on the computer.
 */
const measureKnown = () => measure(/a+$/, `${'a'.repeat(10_000)}!`);
const knownMs = Math.min(measureKnown(), measureKnown(), measureKnown());
const isTooMuch = (ms: number, known: number) => ms > known / 4;

const files = globSync('{contracts,main,src,sdk-iframe,packages/*/src}/**/*.{ts,tsx}', {
  exclude: ['**/node_modules/**', '**/*.test.*'],
});
const found = files.flatMap((file) => listPatterns(file).map((pattern) => ({ file, pattern })));
const slow = Map.groupBy(found, ({ pattern }) => pattern)
  .entries()
  .flatMap(([pattern, places]) => (isSlow(pattern) ? places : []))
  .toArray();
for (const { file, pattern } of slow) console.error(`${file}: ${pattern} is too slow on long text`);
process.exitCode = slow.length > 0 ? 1 : 0;

/** Each as "flags pattern". */
function listPatterns(file: string): string[] {
  const loader = extname(file).slice(1) as 'ts' | 'tsx';
  const { code } = transformSync(readFileSync(file, 'utf8'), { loader, jsx: 'automatic' });
  const tokens = [...tokenizer(code, { ecmaVersion: 'latest', sourceType: 'module' })];
  return tokens.flatMap(
    ({ type, value }: Token & { value?: { pattern: string; flags: string } }) =>
      type.label === 'regexp' && value ? `${value.flags} ${value.pattern}` : [],
  );
}

function isSlow(described: string): boolean {
  const [flags = '', ...source] = described.split(' ');
  const pattern = new RegExp(source.join(' '), flags);
  const units = listUnits(pattern.source);
  return LENGTHS.some((length) =>
    units.some(([start, unit]) => {
      const text = `${start}${unit.repeat(length / unit.length)}\u0001`;
      // Measured again beside the known one, since other programs may just have slowed the computer.
      return (
        isTooMuch(measure(pattern, text), knownMs) &&
        [1, 2, 3].every(() => isTooMuch(measure(pattern, text), measureKnown()))
      );
    }),
  );
}

function measure(pattern: RegExp, text: string): number {
  pattern.lastIndex = 0;
  return cpuMsOf(() => text.replace(pattern, ''));
}

/** What the pattern looks for and what its parts take, for texts that repeat it. */
function listUnits(source: string): [start: string, unit: string][] {
  const literals = source.match(/(?:\\[^\w]|[\w\s\u0080-\uffff<>"'`=:;,/!#@%&~-])+/g) ?? [];
  const words = literals.map((word) => word.replaceAll('\\', ''));
  const joined = words.join('');
  const starts = words.map((_, index) => words.slice(0, index + 1).join(''));
  const units = new Set([...words, ...starts, ...joined, ...' \na0A-_./\\"=<{(['].filter(Boolean));
  return [...units].flatMap((unit): [string, string][] => [
    ['', unit],
    [joined, unit],
  ]);
}
