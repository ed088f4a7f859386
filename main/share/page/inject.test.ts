import { expect, test, vi } from 'vitest';
import { injectVisitorScripts, type VisitorPage } from './inject.ts';

const page: VisitorPage = {
  client: {
    wsUrl: 'ws://relay/code/__rpc',
    shortcode: 'code',
    appCopy: 1,
    shareToken: '</script>$&',
    shareMode: 'collab',
    pinRequired: false,
  },
  sharedLibs: [],
  accentStyle: '',
  isOffline: false,
  acceptLanguage: 'en-US,zh;q=0.9',
  abuseEmail: 'abuse@relay',
};

test('blocks go at the real tags, not at look-alikes in scripts, comments or text', () => {
  const body = '<script>x = "</body>"</script><textarea></body></textarea><!-- </body> -->';
  const html = injectVisitorScripts(`<!-- <head> --><HEAD id=a></HEAD><body>${body}</body>`, page);
  expect(html).toMatch(/^<!-- <head> --><HEAD id=a>\n.*\n *<script>window.__KIVOSTRELL_SHARE_RPC/);
  expect(html).toContain('"shareToken":"\\u003c/script>$&"');
  expect(html.split(body)[1]).toContain('Report this share');
  expect(injectVisitorScripts('<header>x</header>', page)).toBe('<header>x</header>');
});

test.each([
  ['pl-PL,pl;q=0.9,en-US;q=0.8', 'Report this share'],
  ['zh-CN,en;q=0.5', '举报此分享'],
  [undefined, '举报此分享'],
])(
  'a browser that asks for %s gets the notice in a language that its user may read',
  (acceptLanguage, report) => {
    expect(injectVisitorScripts('<body></body>', { ...page, acceptLanguage })).toContain(report);
  },
);

test('only libraries on an allowed host and with a digest are loaded', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const integrity = `sha384-${'a'.repeat(60)}`;
  const sharedLibs = [
    'chart.js',
    { cdn: 'http://unpkg.com/a.js', integrity },
    { cdn: 'https://unpkg.com:8443/a.js', integrity },
    { cdn: 'https://unpkg.com.example/a.js', integrity },
    { cdn: 'https://unpkg.com/a.js', integrity: `${integrity}" onload="x` },
    { id: '--><b>', cdn: 'https://unpkg.com/a.mjs?" onerror="x', integrity },
  ];
  const html = injectVisitorScripts('</head>', { ...page, sharedLibs });
  expect(html.split('\n').slice(2, -1)).toEqual([
    `  <!-- shared-lib:--&gt;&lt;b&gt; --><script src="https://unpkg.com/a.mjs?&quot; onerror=&quot;x" integrity="${integrity}" crossorigin="anonymous" type="module"></script>`,
  ]);
  expect(warn).toHaveBeenCalledTimes(4);
});
