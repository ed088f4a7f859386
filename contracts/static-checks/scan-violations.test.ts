import { expect, test } from 'vitest';
import { readMarkerPayload } from '../markers/grammar.ts';
import { buildSandboxFeedbackMessage } from '../review/sandbox-feedback.ts';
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
const script = (code: string, attributes = '') => `<script${attributes}>${code}</script>`;
const store = (...keys: string[]) =>
  script(keys.map((key) => `localStorage.setItem(${key}, 1);`).join(''));

test.each([
  ['window.open(u); eval (1); new Function("")', 'eval() x1, new Function() x1, window.open() x1'],
  ['window.location.href = u; location.hash', 'window.location x1, location.href x1'],
  ['let state = 1; const QV = 2', 'let state redeclared x1, QV redeclared x1'],
  ['initState({}); state.a = state.b.c = 1; state.a += 1; state.a === 1; x.state.a = 1', 'R2 x2'],
  ['initState({}).then(() => { const state = {}; }); function f() { state.a = 1; }', 'R2 x1'],
  ['(async () => { const state = await initState({}); state.list = []; })()', 'R2 x1'],
])('the code %s is found', (code, findings) => {
  expect(brief(scanViolations(script(code)))).toBe(findings);
});

test.each([
  ["'eval(1)'; /* eval(2) */ trip.location.replace(3); parser.eval(4); const url = 'https://a'"],
  ['state.a = 1'],
  ['function draw() { const state = {}; state.a = 1; } initState({});'],
  ['initState({}); mutateState((state) => { state.a = 1; return state; });'],
  ['initState({}); function add() { state.a = 1; return mutateState({}); }'],
  ['initState({}); const save = () => mutateState({}); function add() { state.a = 1; save(); }'],
  ["const old = JSON.parse(localStorage.getItem('notes')); localStorage.removeItem('notes');"],
])('the code %s raises no alarm', (code) => {
  expect(scanViolations(script(code))).toEqual([]);
});

test('names of a module are its own', () => {
  const code = 'const state = { a: 1 }; state.a = 2; function mutateState() {}';
  expect(scanViolations(script(code, ' type="module"'))).toEqual([]);
});

test('localStorage is for looks', () => {
  const looks = ["'Theme'", "'theme:v2'", "'lang-zh'", "'ui.panel'", "'ui.' + name"];
  expect(scanViolations(store(...looks))).toEqual([]);
  expect(scanViolations(script("const KEY = 'ui.tab'; localStorage.setItem(KEY, 1)"))).toEqual([]);
  const data = ["'themeScore'", 'key', "'theme-' + name"];
  expect(brief(scanViolations(store(...data)))).toBe('R3 x3');
});

test('scripts, stylesheets and forms of the web are found, and icons are not', () => {
  const page = `<SCRIPT src="HTTPS://a.example"></SCRIPT><link rel="icon" href="https://a.example">
    <link rel="stylesheet" href="https://a.example"><form action="http://a.example"></form>`;
  expect(brief(scanViolations(page))).toBe(
    '<script src="http..."> external script x1, <link href="http..."> external stylesheet x1, <form action="http..."> external submit x1',
  );
});

test('the scan of several files sums their findings and allows only the package folders', () => {
  const violations = scanViolationsMulti({
    html: ['./code/a.js', '/code/b.js', '/lib/c.js', 'code/d.js']
      .map((src) => `<script src="${src}"></script>`)
      .join(''),
    codeFiles: {
      'code/a.js': 'initState({})',
      'code/d.js': 'state.a = 1',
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
