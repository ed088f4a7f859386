import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { validateApp } from './check-app.ts';

function check(files: Record<string, string | Buffer>): string[] {
  const folder = mkdtempSync(join(tmpdir(), 'validate-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const manifest = { schema_version: 2, id: 'app.local.tea', version: '1.0.0', name: 'Tea' };
  const all = {
    'manifest.json': JSON.stringify({ ...manifest, entry: 'index.html', capabilities: ['ui'] }),
    'index.html': pageOf(''),
    ...files,
  };
  for (const [path, content] of Object.entries(all)) writeFileSync(join(folder, path), content);
  return validateApp(folder).map(({ severity, message }) => `${severity}: ${message}`);
}

const pageOf = (head: string) =>
  `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Tea</title>${head}</head><body><h1>Tea</h1></body></html>`;

test('scripts and stylesheets that the app lacks are named', () => {
  const head = `<script src="tea.js?v=2"></script><script src="/tea.js"></script>
    <!-- <script src="old.js"></script> --><link rel="stylesheet" href="tea%20pot.css">
    <link rel="stylesheet" href="cup.css"><script type="module">import './leaf.js';</script>`;
  const files = { 'tea.js': 'void 0;', 'tea pot.css': 'p {}' };
  expect(check({ ...files, 'index.html': pageOf(head) })).toEqual([
    `warning: index.html loads /tea.js, which is not among the app's files; write its path without the first "/"`,
    "warning: index.html loads leaf.js, which is not among the app's files",
    "warning: index.html loads cup.css, which is not among the app's files",
  ]);
});

test('what breaks the state runtime is refused with its place, and a forbidden call only once', () => {
  const code = `initState({ teas: [] });
    function add(tea) { state.teas = [tea]; }
    eval('1');`;
  expect(check({ 'index.html': pageOf('<script src="app.js"></script>'), 'app.js': code })).toEqual(
    [
      expect.stringMatching(/^error: direct state\.xxx = assignment \(R2\).* at app\.js:2$/),
      expect.stringMatching(/^critical: R12 .*eval\(/),
    ],
  );
});

test('a page that could not save its state fails the checks', () => {
  const page = pageOf('<script>mutateState({ cups: 1 })</script>');
  expect(check({ 'index.html': page })).toEqual([
    expect.stringContaining('mutateState() needs the capability "storage" in manifest.json'),
  ]);
});

test('files that an editor saved in another encoding are named', () => {
  const gbk = Buffer.from([0xb2, 0xe8]);
  const advice = 'is not UTF-8 text; save it in that encoding';
  expect(check({ 'tea.js': gbk })).toEqual([`warning: tea.js ${advice}`]);
  expect(check({ 'index.html': gbk })).toEqual([`error: index.html ${advice}`]);
  expect(check({ 'manifest.json': Buffer.from('{}', 'utf16le') })).toEqual([
    `error: manifest.json ${advice}`,
  ]);
});

test('a tool that the install would refuse fails the checks', () => {
  const manifest = { schema_version: 2, id: 'app.local.tea', version: '1.0.0', name: 'Tea' };
  const page = { entry: 'index.html', capabilities: ['ui'] };
  const withTool = (tool: object) =>
    check({ 'manifest.json': JSON.stringify({ ...manifest, ...page, exports: [tool] }) });
  expect(withTool({ name: 'brew' })).toEqual([
    expect.stringMatching(/^error: manifest.exports\[brew] missing mcp_instruction/),
  ]);
  expect(withTool({ name: 'brew', kind: 'read', mcp_instruction: 'Brews tea.' })).toEqual([]);
});
