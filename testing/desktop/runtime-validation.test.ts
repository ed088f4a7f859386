import { fileURLToPath } from 'node:url';
import { build, type Rolldown } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import type { RuntimeValidationResult } from '../../contracts/review/runtime-feedback.ts';
import { openDesktop } from '../desktop-driver.ts';

const entry = fileURLToPath(new URL('../../src/sync/runtime-validation.ts', import.meta.url));

const pageOf = (script: string, body = '<p>Enough text to be seen</p>') =>
  `<html>\n<head></head>\n<body>${body}\n<script>\n${script}\n</script></body></html>`;

test('hidden frames find what is wrong with pages, at the lines of the page itself', async () => {
  const lib = { entry, name: 'checks', formats: ['iife' as const] };
  const built = await build({
    configFile: false,
    logLevel: 'silent',
    build: { write: false, lib },
  });
  const desktop = await openDesktop();
  onTestFinished(async () => void (await desktop.close()));
  const [{ output }] = built as [Rolldown.RolldownOutput];
  await desktop.shell.addScriptTag({ content: output[0].code });
  const validate = (html: string) =>
    desktop.shell.evaluate<RuntimeValidationResult>(
      `checks.runtimeValidation(${JSON.stringify(html)}, 'app.local.tried')`,
    );

  const cases: [html: string, findings: object[]][] = [
    ['<script>syntax error</script>', []],
    [pageOf(`initState({}); localStorage.getItem('a');`), []],
    [pageOf('initState({})', '<button></button>'), []],
    [pageOf('initState({})', ''), [{ category: 'blank_screen', confidence: 'medium' }]],
    [pageOf(''), [{ category: 'init_failed', impact: 'blocker' }]],
    [pageOf('let = = 1', ''), [{ category: 'syntax_error', location: { line: 5 } }]],
    [
      pageOf('initState({});\nmissing();'),
      [{ phase: 'init', sourceSnippet: expect.stringContaining('>>> 6: missing();') }],
    ],
    [pageOf('initState({}); Promise.reject()'), [{ phase: 'async', message: 'Unknown rejection' }]],
    [pageOf('initState({}); top.desktopAPI'), [{ message: expect.stringContaining('Security') }]],
    [
      pageOf('initState({})', '<a></a><script src="https://cdn.invalid/x.js"></script>'),
      [{ category: 'csp_violation' }],
    ],
  ];
  const results = await Promise.all(cases.map(([html]) => validate(html)));
  expect(results.map(({ errors }) => errors)).toMatchObject(cases.map(([, findings]) => findings));
  expect(await validate(pageOf('for (;;);'))).toMatchObject({
    passed: false,
    errors: [{ category: 'init_failed', message: expect.stringContaining('stopped responding') }],
  });
});
