// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the cases are source text
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findOuterReferences } from './page-functions.ts';

test('a function that is sent as text may use nothing from outside itself', () => {
  const folder = mkdtempSync(join(tmpdir(), 'page-functions-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const library = 'const LIMIT = 1; export const leaky = () => LIMIT; export type Size = number;';
  writeFileSync(join(folder, 'library.ts'), library);
  const cases: [source: string, problem?: string][] = [
    ['function f(n: Size) { const leaky = 1; return f(leaky + innerWidth); } `(${f})()`'],
    ['function f() { return leaky(); } f()'],
    ['function f() { try {} catch { leaky(); } } bridgeSource(f, 1)', 'leaky does not exist'],
    ['`const helper = ${leaky};`', 'LIMIT does not exist'],
    ['leaky.toString()', 'LIMIT does not exist'],
    ['(id: string) => callSource(() => ({ id }))', 'id does not exist'],
    ['callSource(() => Buffer.from([]))', 'Buffer does not exist'],
    ['(unknown: () => void) => `(${unknown})()`', 'cannot tell which function'],
  ];
  for (const [index, [source, problem]] of cases.entries()) {
    const file = join(folder, `${index}.ts`);
    writeFileSync(file, `import { leaky, type Size } from './library.ts';\n${source}`);
    const expected = problem ? [expect.stringContaining(problem)] : [];
    expect(findOuterReferences([file]), source).toEqual(expected);
  }
});
