import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { autoFixCompliance, buildComplianceReport, validateKivoHtml } from './compliance.ts';
import { autoDetectSetup } from './detect-setup.ts';
import type { ReviewResult } from './review.ts';
import { reviewAgentReply, reviewPackageOnce, reviewPackageRound } from './review-pipeline.ts';
import { buildReviewReport } from './review-texts.ts';
import { buildRuntimeValidationFeedback } from './runtime-feedback.ts';

const script = (code: string) => `<script>${code}</script>`;
const style = (css: string) => `<style>${css}</style>`;
const manifest = { id: 'app.a', name: { en: 'A' } };
const context = { operation: 'create', appId: 'app.a' };

test('each rule finds its mistake and passes what only resembles it', () => {
  const cases: [page: string, findings: string][] = [
    [style(':root { --text-color: #111 } p { color: #222 }'), '1 warning'],
    [style('nav { position: fixed; left: 0 }'), '2 warning'],
    [style('nav { position: fixed; left: 0; right: 0; max-width: 2000px }'), ''],
    [
      '<script src="//cdn.test/a.js"></script><link rel="icon" href="https://a.test">',
      '3 critical',
    ],
    [style('@import url("https://a.test/a.css");'), '3 critical'],
    ['<iframe sandbox="allow-same-origin"></iframe>', '4 warning'],
    [script('kivostrell.db.query("x"); kivostrell.clipboard.read()'), '5 critical'],
    [script('fetch("https://a.test")'), '5 warning'],
    [script('navigator.mediaDevices.getUserMedia({})'), '6 warning'],
    [script('document.body.requestFullscreen()'), '6 warning'],
    [style('main { min-width: 1400px }'), '7 warning'],
    [style('@media (prefers-color-scheme: dark) {}'), '8 warning'],
    [`${style('p { margin: 0 }')}<button></button>`, '9 warning'],
    ['x'.repeat(1001), '10 critical'],
    ['<a href=" JavaScript:go()"></a><a href="javascript:void(0);"></a>', '11 critical'],
    [script('eval("1"); location.href = "x"'), '12 critical,12 critical'],
    [`<p>eval(1)</p>${script('math.eval("eval(1)"); location.href === x // window.open()')}`, ''],
    [
      script(`const box = { eval() {} }; box.eval(); trip.location.replace(/,.*/, '');
        function show({ location, open }) { location.href = location.replace('a', 'b'); open(); }`),
      '',
    ],
    [
      script("import './a.js'; const { location: place } = window; window.location.replace(place)"),
      '12 critical',
    ],
    ['<img src="a.png"><img alt="" src="b.png">', '13 warning'],
    [script('kivostrell.storage.set("apiKey", key)'), '14 critical'],
    [script('kivostrell.auth.getSecret("key")'), '15 critical'],
    [style('.bar { position: fixed; z-index: 2147483647 }'), '16 warning'],
  ];
  for (const [page, findings] of cases) {
    const errors = validateKivoHtml(page, { capabilities: ['database'], maxHtmlSize: 1000 });
    expect(errors.map(({ rule, severity }) => `${rule} ${severity}`).join(), page).toBe(findings);
  }
});

test("an imported page's address of many blanks is judged in linear time", () => {
  const page = `<a href="javascript:${' '.repeat(100_000)}go()"></a>`;
  expect(cpuMsOf(() => validateKivoHtml(page, {}))).toBeLessThan(500);
});

test('automatic fixes change only their own text and leave nothing to fix', () => {
  const page = `${style('a { color: #0F766E; background: #fff }')}\n<img src="a.png">`;
  const input = { color: '#0f766e' };
  expect(buildComplianceReport(page, input).summary.en).toBe(
    'This app has 3 issues (2 auto-fixable). Click "Request Adaptation" to let AI fix them.',
  );
  expect(autoFixCompliance(page, input)).toMatchObject({
    html: `${style('a { color: var(--kivo-accent, #0F766E); background: #fff }')}\n<img alt="" src="a.png">`,
    appliedFixes: [
      { rule: 13, line: 2 },
      { rule: 1, line: 1 },
    ],
    validation: { autoFixableCount: 0 },
  });
});

test('a review goes on only while the agent makes progress, three rounds at most', () => {
  const cases: [criticalCounts: number[], actions: string][] = [
    [[1, 0], 'retry deliver'],
    [[2, 2], 'retry fallback'],
    [[1, 2], 'retry fallback'],
    [[3, 2, 1], 'retry retry fallback'],
  ];
  for (const [counts, actions] of cases) {
    let previousReview: ReviewResult | undefined;
    const steps = counts.map((count, index) => {
      const page = { html: script('eval(1);'.repeat(count)), packageMeta: { manifest } };
      const step = reviewPackageRound({ ...page, context, round: index + 1, previousReview });
      previousReview = step.review;
      return step.action;
    });
    expect(steps.join(' '), `${counts}`).toBe(actions);
  }
  const reply = (round: number) => reviewAgentReply({ responseText: 'Hello', context, round });
  expect([reply(2).action, reply(3).action]).toEqual(['retry', 'fallback']);
});

test('the texts for the agent name the place and the change, blockers first', () => {
  const html = `\n${script('window.open(x)')}`;
  const { review, feedbackMessage } = reviewPackageOnce({ manifest, html }, 'create');
  const change = '`window.open(` to `a dialog or a view inside the app`';
  expect(feedbackMessage).toContain(
    `1. **rule-12-sandbox-blocked-api** (line 2): This call is not allowed in an app\n   → Change ${change}\n`,
  );
  expect(feedbackMessage).not.toContain('No sandbox-blocked APIs found');
  expect(review && buildReviewReport(review)).toContain(
    `-   → Line 2: change ${change}\n\n## Next`,
  );

  const error = { category: 'c', phase: 'init', message: 'm', suggestedFix: 'f', patchScope: 's' };
  const errors = [
    { ...error, impact: 'minor' as const },
    { ...error, impact: 'blocker' as const, location: { line: 12, col: 0 } },
  ];
  expect(buildRuntimeValidationFeedback('app.a', errors, 1)).toContain(
    '### 1. [BLOCKER] c (line 12)\n',
  );
});

test("a page's services and secrets are each listed once, the database last", () => {
  const { services, config_fields } = autoDetectSetup(`kivostrell.db.query('x');
    fetch('https://a.test/1'); fetch( "https://a.test/2"); fetch('/own'); fetch('data:,x');
    kivostrell.auth.getSecret('api_key'); kivostrell.auth.setSecret('api_key', key)`);
  expect(services.map(({ url }) => url)).toEqual(['https://a.test', 'local']);
  expect(config_fields.map(({ label }) => label)).toEqual([{ en: 'api key', 'zh-CN': 'api_key' }]);
});
