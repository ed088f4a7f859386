import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { describeFiles } from './describe-files.ts';

test('a video of several gigabytes is listed, and the files beside it are quoted', () => {
  const folder = mkdtempSync(join(tmpdir(), 'describe-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'media'));
  writeFileSync(join(folder, 'media/a.mp4'), '');
  truncateSync(join(folder, 'media/a.mp4'), 3e9);
  writeFileSync(join(folder, 'index.html'), '<p>你好</p>');
  writeFileSync(join(folder, 'app.js'), 'x'.repeat(30));
  expect(describeFiles(folder, 20)).toBe(
    [
      '<file path="index.html">\n<p>你好</p></file>',
      '<file path="app.js" bytes="30" content="not shown"/>',
      '<file path="media/a.mp4" bytes="3000000000" content="not shown"/>',
    ].join('\n'),
  );
});
