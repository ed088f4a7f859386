import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type BuildStep, buildIfChanged, KEEP_SUPERSEDED_MS } from './builder.ts';

/** A project whose one step emits a page and an asset named after the content of its source. */
function createProject() {
  vi.spyOn(console, 'log').mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), 'builder-'));
  const source = join(folder, 'source');
  const built: string[] = [];
  const step: BuildStep = {
    name: 'pages',
    sources: [source],
    build: async (outDir) => {
      const text = readFileSync(source, 'utf8');
      built.push(text);
      writeFileSync(join(outDir, 'index.html'), text);
      if (text === 'broken') throw new Error('syntax error');
      writeFileSync(join(outDir, `${text}.js`), '');
    },
  };
  return {
    folder,
    built,
    edit: (text: string) => writeFileSync(source, text),
    build: () => buildIfChanged([step], folder),
    output: () => ({
      page: readFileSync(join(folder, 'pages', 'index.html'), 'utf8'),
      files: readdirSync(join(folder, 'pages')).sort(),
    }),
  };
}

test('only changes are built, a failure keeps the output, and old assets are pruned late', async () => {
  const { built, edit, build, output } = createProject();
  edit('a');
  await build();
  await build();
  edit('broken');
  await expect(build()).rejects.toThrow('syntax error');
  expect(output()).toEqual({ page: 'a', files: ['a.js', 'index.html'] });

  edit('bb');
  await build();
  expect(output()).toEqual({ page: 'bb', files: ['a.js', 'bb.js', 'index.html'] });

  vi.setSystemTime(Date.now() + KEEP_SUPERSEDED_MS);
  onTestFinished(() => void vi.useRealTimers());
  edit('ccc');
  await build();
  expect(output().files).toEqual(['bb.js', 'ccc.js', 'index.html']);
  expect(built).toEqual(['a', 'broken', 'bb', 'ccc']);
});

test('a build waits for the one in progress, and a killed one leaves no lock behind', async () => {
  const { folder, edit, build, output } = createProject();
  const holder = spawn(process.execPath, [
    '-e',
    `const { buildIfChanged } = await import(${JSON.stringify(import.meta.resolve('./builder.ts'))});
     const crashLater = () => new Promise(() => setTimeout(() => {
       process.getBuiltinModule('node:fs').writeFileSync(process.argv[1] + '/source', 'after the crash');
       process.kill(process.pid, 'SIGKILL');
     }, 500));
     await buildIfChanged([{ name: 'pages', sources: [], build: crashLater }], process.argv[1]);`,
    folder,
  ]);
  edit('before the crash');
  await once(holder.stdout, 'data');
  await build();
  expect(output().page).toBe('after the crash');
});
