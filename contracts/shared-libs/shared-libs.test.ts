import { expect, test } from 'vitest';
import { validateCustomSharedLib } from './custom-library.ts';
import { generateSharedLibScriptTags } from './script-tags.ts';
import { validateSharedLibs } from './validate-shared-libs.ts';

const lib = {
  id: '@scope/pkg',
  version: '1.2.3',
  global: 'Pkg',
  cdn: 'https://cdn.jsdelivr.net/npm/@scope/pkg@1.2.3/dist/pkg.min.js',
  sizeKb: 10,
};

test('a custom library is rejected with its first error, and its URL must name that exact package', () => {
  const otherPackage = 'cdn URL must name the package and version "@scope/pkg@1.2.3"';
  const cases: [unknown, string | undefined][] = [
    [lib, undefined],
    [{ ...lib, cdnFallback: 'https://elsewhere.example/pkg.js' }, undefined],
    [['a'], 'Custom lib must be an object'],
    [{ ...lib, id: '../x' }, 'Invalid package name "../x"'],
    [{ ...lib, version: '^1.2.3' }, 'Version "^1.2.3" must be exact (x.y.z), no ranges'],
    [{ ...lib, global: 'a.b' }, 'Global "a.b" is not a valid JS identifier'],
    [{ ...lib, cdn: undefined }, 'cdn URL is required'],
    [{ ...lib, cdn: 'pkg.js' }, 'Invalid cdn URL "pkg.js"'],
    [{ ...lib, cdn: lib.cdn.replace('https', 'http') }, 'cdn URL must use HTTPS'],
    [
      { ...lib, cdn: 'https://evil.example/npm/@scope/pkg@1.2.3' },
      'cdn host "evil.example" not allowed. Use: cdn.jsdelivr.net, unpkg.com',
    ],
    [{ ...lib, cdn: 'https://unpkg.com/other@1.2.3/x.js' }, otherPackage],
    [{ ...lib, cdn: 'https://unpkg.com/@scope/pkg@1.2.30/x.js' }, otherPackage],
    [{ ...lib, cdn: 'https://unpkg.com/@scope/pkg@1.2.3/../../other@1.0.0/x.js' }, otherPackage],
    [
      { ...lib, cdn: 'https://unpkg.com/@scope/pkg@1.2.3/..%2f..%2fother@1.0.0/x.js' },
      otherPackage,
    ],
    [{ ...lib, cdnFallback: 'http://unpkg.com/x' }, 'cdnFallback URL must use HTTPS'],
    [{ ...lib, sizeKb: 0 }, 'sizeKb must be 1-50000, got 0'],
  ];
  for (const [value, problem] of cases) expect(validateCustomSharedLib(value)).toBe(problem);
});

test('shared libraries are sorted into curated, custom, unknown and invalid, each id once', () => {
  const sorted = (libs: unknown) => {
    const { resolved, custom, ...rest } = validateSharedLibs(libs);
    return { resolved: resolved.map(({ id }) => id), custom: custom.map(({ id }) => id), ...rest };
  };
  expect(
    sorted(['chart.js', 'chart.js', { id: 'lodash', version: '1.0.0' }, 'constructor', 5, lib]),
  ).toEqual({
    valid: false,
    resolved: ['chart.js', 'lodash'],
    custom: ['@scope/pkg'],
    unknown: ['constructor'],
    errors: [],
    totalSizeKb: 282,
    requiresDownload: true,
    requiresUserApproval: true,
  });
  expect(validateSharedLibs(['d3', 'katex'])).toMatchObject({
    valid: true,
    requiresDownload: false,
  });
  expect(validateSharedLibs([{ ...lib, sizeKb: -1 }]).errors).toEqual([
    '@scope/pkg: sizeKb must be 1-50000, got -1',
  ]);
  expect(validateSharedLibs(Array(21).fill('d3'))).toMatchObject({
    resolved: [],
    errors: ['Max 20 shared libs per app, got 21'],
  });
});

test("a custom library's tag carries its digest and cannot inject attributes", () => {
  const cdn = 'https://unpkg.com/a@1.0.0/"><script>&';
  expect(
    generateSharedLibScriptTags([
      'jspdf',
      'toString',
      { id: 'a', version: '1.0.0', cdn, integrity: 'sha384-abc' },
    ]),
  ).toEqual([
    '<script src="kivostrell://libs/jspdf-2.5.1.umd.min.js" data-lib="jspdf@2.5.1"></script>',
    '<script>window.jsPDF=window.jspdf?.jsPDF</script>',
    '<script src="https://unpkg.com/a@1.0.0/&quot;&gt;&lt;script&gt;&amp;" data-lib="a@1.0.0" data-custom="true" integrity="sha384-abc" crossorigin="anonymous"></script>',
  ]);
});
