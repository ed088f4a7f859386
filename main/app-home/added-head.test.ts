import { expect, test } from 'vitest';
import { placeInHead } from '../../contracts/page-runtime/place-in-head.ts';
import { rememberAddedHead, withSourceColumns } from './added-head.ts';

test("an error in the line of the added elements gets the column of the app's own file", () => {
  const pages = [
    '<html><head><script>fail()</script>',
    '<!doctype html>\n<html lang="en"><script>fail()</script>',
    '<p>Hi</p><script>fail()</script>',
  ];
  for (const html of pages) {
    const served = placeInHead(html, `<style>${'x'.repeat(500)}</style>`);
    rememberAddedHead('app', 'index.html', html, served);
    const placeIn = (text: string) => {
      const lines = text.slice(0, text.indexOf('fail')).split('\n');
      return { line: lines.length, col: (lines.at(-1) ?? '').length + 1 };
    };
    const sampleOf = ({ line, col }: { line: number; col: number }) => {
      const url = 'http://apps.test/app/index.html';
      const stack = `Error: no\n    at ${url}:${line}:${col}\n    at f (http://apps.test/a.js:1:900)`;
      return { url, line, col, stack };
    };
    expect(withSourceColumns('app', sampleOf(placeIn(served)))).toEqual(sampleOf(placeIn(html)));
  }
});
