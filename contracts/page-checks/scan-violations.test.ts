import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { readMarkerPayload } from '../markers/grammar.ts';
import { buildSandboxFeedbackMessage } from './sandbox-feedback.ts';
import {
  formatViolationSummary,
  scanViolations,
  scanViolationsMulti,
  type Violation,
} from './scan-violations.ts';

const brief = (violations: Violation[]) =>
  violations
    .map(({ label, count }) => `${/\((R\d)\)/.exec(label)?.[1] ?? label} x${count}`)
    .join(', ');
const script = (code: string) => `<script>${code}</script>`;

test('a script may hold an image of many megabytes', () => {
  const image = 'A'.repeat(9_000_000);
  const page = script(`const image = "${image}"; localStorage.setItem("${image}", 1); eval(1)`);
  expect(brief(scanViolations(page))).toBe('eval() x1, R3 x1');
});

test.each([
  ['<p>eval(1)</p>', ''],
  [script(`'eval(1)'; /* eval(2) */ retrieval(3)`), ''],
  [script('x.eval(1); eval (2); window.open(u)'), 'eval() x2, window.open() x1'],
  [script('f("https://a.example"); eval(1)'), ''],
  [script('window.location.href = u; location.hash'), 'window.location x1, location.href x1'],
  [script('let state = 1; const QV = 2'), 'let state redeclared x1, QV redeclared x1'],
  [
    script(
      ['Theme', 'theme:v2', 'lang-zh', 'ui.panel']
        .map((key) => `localStorage.getItem('${key}')`)
        .join(),
    ),
    '',
  ],
  [
    script(
      `localStorage.setItem("themeScore"); localStorage.getItem(key); localStorage.getItem(\`theme-\${a}\`); localStorage.clear()`,
    ),
    'R3 x3',
  ],
  [script('state.a = 1'), ''],
  [
    script('initState({}); state.a = state.b.c = 1; state.a += 1; state.a === 1; x.state.a = 1'),
    'R2 x2',
  ],
  [
    '<SCRIPT data-src="HTTPS://a.example"></SCRIPT><script src="//a.example"></script>',
    '<script src="http..."> external script x1',
  ],
])('the scan of %s finds "%s"', (html, findings) => {
  expect(brief(scanViolations(html))).toBe(findings);
});

test('the scan of several files sums their findings and allows only the package folders', () => {
  const violations = scanViolationsMulti({
    html: ['./code/a.js', '/code/b.js', '/lib/c.js']
      .map((src) => `<script src="${src}"></script>`)
      .join(''),
    codeFiles: {
      'code/a.js': 'initState({})',
      'code/b.HTML': script('state.a = 1'),
      'code/c.css': 'eval(1)',
    },
    specFiles: { 'spec/good.json': '{}', 'spec/bad.json': '-->' },
  });
  expect(brief(violations)).toMatch(
    /^R2 x1, <script src=…> external.* x1, spec file malformed: spec\/bad.json \(.+\) x1$/,
  );
  expect(
    readMarkerPayload(buildSandboxFeedbackMessage('app.local.notes', violations), 'KIVO_FEEDBACK'),
  ).toEqual({
    appId: 'app.local.notes',
    code: 'sandbox_violations',
    message: formatViolationSummary(violations),
  });
});

test('a page of unclosed tags, comments and texts is scanned in linear time', () => {
  const parts = ['<script ', '<script>', '<link ', '/*', "\\'"];
  const pages = parts.map((part) => script(`'${part.repeat(60_000)}`));
  for (const page of pages) expect(cpuMsOf(() => scanViolations(page))).toBeLessThan(1000);
});
