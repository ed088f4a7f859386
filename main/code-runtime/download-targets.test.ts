import { expect, test } from 'vitest';
import { resolveDownloadTarget } from './download-targets.ts';

test("a Node build is checked against its own line of the release's list", () => {
  const target = resolveDownloadTarget('node', 'win32', 'arm64');
  const name = target?.tarballUrl.split('/').at(-1);
  expect(name).toMatch(/^node-v[\d.]+-win-arm64\.zip$/);
  const [own, other] = ['a'.repeat(64), 'b'.repeat(64)];
  expect(target?.findSha256(`${own}  ${name}\r\n${other}  ${name}.sig\r\n`)).toBe(own);
  expect(target?.findSha256(`${other}  ${name}.sig\n`)).toBeUndefined();
  expect(resolveDownloadTarget('python', 'win32', 'arm64')).toBeUndefined();
});
