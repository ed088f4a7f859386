import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { lintManifestExports } from './lint-exports.ts';

test('declared exports are compared with the bindings in real code', () => {
  const exports = [
    { name: 'add', kind: 'write', mcp_instruction: 'Adds a note.' },
    { name: 'list', kind: 'read', mcp_instruction: ' ', description: 'Lists notes.' },
    { name: 'drop', kind: 'write' },
  ] as const;
  const source = `'é'; defineExport({ name: 'Extra' });
    kivo.defineExport({ schema: { a: 1, name: 'inner' }, /* name: 'old', */ "name": "add" });
    defineExport({ handler() {}, name: 'list' });
    // defineExport({ name: 'commented' });
    log("defineExport({ name: 'quoted' })");
    defineExport({ name: 'dr' + suffix }); defineExport(tool);`;
  expect(lintManifestExports({ exports: [...exports] }, { source })).toMatchObject({
    status: 'fail',
    issues: [
      { rule: 'L_DEPRECATED_DESCRIPTION', exportName: 'list' },
      { rule: 'L_MISSING_INSTRUCTION', exportName: 'drop' },
      { rule: 'L_BOUND_NOT_DECLARED', exportName: 'Extra', byteOffset: 6 },
      { rule: 'L_DECLARED_NOT_BOUND', exportName: 'drop' },
      { rule: 'L_DEFINE_EXPORT_DYNAMIC' },
    ],
    exportStatus: { add: 'declared+bound', drop: 'declared-only', Extra: 'bound-only' },
    boundNames: ['Extra', 'add', 'list'],
    dynamicBindingCount: 2,
  });
  expect(lintManifestExports({}, { source: '' }).status).toBe('pass');
});

test('thousands of unclosed calls are read in linear time', () => {
  const source = 'defineExport({'.repeat(10_000);
  expect(cpuMsOf(() => lintManifestExports({}, { source }))).toBeLessThan(2000);
});
