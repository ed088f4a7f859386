import { expect, test } from 'vitest';
import { parseAppReadyMarker, parseFeedbackMarker, parseStepMarker } from './agent-markers.ts';
import { extractAppPackage, type KivoAppPackage } from './app-package.ts';
import { KIVO_SIGNAL_PREFIX, parseSignalLine } from './control-signal.ts';
import { buildOutputFormatErrorPrompt, fillFeedbackText } from './feedback-texts.ts';
import { readMarkerPayload } from './grammar.ts';
import { parseProbeRequestMarker, parseProbeResultMarker } from './probe-markers.ts';
import { packageFromFiles, packageToFiles, parseDevlogJson } from './workspace-files.ts';

const marker = (name: string, payload: unknown) => `<!--${name}:${JSON.stringify(payload)}-->`;

test('agent markers parse into records, or to undefined when the first one is invalid', () => {
  const ready = marker('KIVO_APP_READY', { appId: 'a', op: 'create', contentHash: 7, files: [] });
  const cases: [unknown, unknown][] = [
    [parseAppReadyMarker(`done ${ready} bye`), { appId: 'a', op: 'create' }],
    [
      parseAppReadyMarker('<!--KIVO_APP_READY:\n{"appId":"a",\n"op":"adapt"}\n-->'),
      { appId: 'a', op: 'adapt' },
    ],
    [parseAppReadyMarker(`<!--KIVO_APP_READY:{-->${ready}`), undefined],
    [parseAppReadyMarker(marker('KIVO_APP_READY', { appId: 'a', op: 'studio' })), undefined],
    [parseAppReadyMarker(marker('KIVO_APP_READY', { appId: '', op: 'create' })), undefined],
    [
      parseAppReadyMarker(marker('KIVO_APP_READY', { appId: 'a', op: 'create', summary: '-->' })),
      undefined,
    ],
    [
      parseStepMarker(
        marker('KIVO_TASK_ACK', { appId: 'old', op: 'studio', status: 'reading' }) +
          marker('KIVO_STEP', { appId: 'new', op: 'studio', status: 'working', message: 'm' }),
      ),
      { appId: 'new', op: 'studio', status: 'working', message: 'm' },
    ],
    [
      parseStepMarker(marker('KIVO_TASK_ACK', { appId: 'old', op: 'create', status: 'received' })),
      { appId: 'old', op: 'create', status: 'received' },
    ],
    [parseFeedbackMarker(marker('KIVO_FEEDBACK', { appId: 'a', code: 'html_empty' })), undefined],
    [
      parseFeedbackMarker(
        marker('KIVO_FEEDBACK', { appId: 'a', code: 'constructor', message: 'm' }),
      ),
      undefined,
    ],
    [
      parseFeedbackMarker(
        marker('KIVO_FEEDBACK', { appId: 'a', code: 'html_empty', message: 'm' }),
      ),
      { appId: 'a', code: 'html_empty', message: 'm' },
    ],
  ];
  for (const [index, [found, wanted]] of cases.entries()) expect(found, `${index}`).toEqual(wanted);
  expect(readMarkerPayload(ready, 'KIVO_APP_READY')).toHaveProperty('files', []);
});

test('probe markers require the fields of their action', () => {
  const probe = { action: 'script', requestId: 'r', appId: 'a', payload: { script: '1' } };
  const cases: [object, unknown][] = [
    [{}, probe],
    [{ payload: {} }, undefined],
    [{ action: 'query', payload: { selectors: 'p' } }, undefined],
    [
      { action: 'launch', payload: null },
      { ...probe, action: 'launch', payload: {} },
    ],
    [{ action: 'format-disk' }, undefined],
  ];
  for (const [change, wanted] of cases) {
    expect(parseProbeRequestMarker(marker('KIVO_PROBE', { ...probe, ...change }))).toEqual(wanted);
  }
  const result = { action: 'launch', requestId: 'r', appId: 'a', success: true, durationMs: '12' };
  expect(parseProbeResultMarker(marker('KIVO_PROBE_RESULT', result))).toEqual({
    ...result,
    durationMs: 0,
    payload: {},
  });
  expect(
    parseProbeResultMarker(marker('KIVO_PROBE_RESULT', { ...result, success: 'true' })),
  ).toBeUndefined();
});

test("control lines are distinguished from a server's other output", () => {
  const cases: [string, unknown][] = [
    [
      `${KIVO_SIGNAL_PREFIX}{"op":"shutdown","data":{"x":1},"y":2}\n`,
      { op: 'shutdown', data: { x: 1 } },
    ],
    [`${KIVO_SIGNAL_PREFIX}{"op":"shutdown"}`, { op: 'shutdown' }],
    [`${KIVO_SIGNAL_PREFIX}{"op":"shutdown","data":null}`, undefined],
    [`${KIVO_SIGNAL_PREFIX}{"op":"restart"}`, undefined],
    [` ${KIVO_SIGNAL_PREFIX}{"op":"shutdown"}`, undefined],
  ];
  for (const [line, wanted] of cases) expect(parseSignalLine(line), line).toEqual(wanted);
});

test('a package is found in a marker, in a code block or in the bare text', () => {
  const app = { manifest: { id: 'a', name: { en: 'A {"}' } }, html: '<p>"{"</p>' };
  const json = JSON.stringify(app);
  const plainName = json.replace('{"en":"A {\\"}"}', '"A"');
  const broken = '<!--KIVO_APP_PUSH:{broken-->';
  const cases: [string, string, boolean][] = [
    [`<!--KIVO_APP_PUSH: ${json} -->`, 'marker', true],
    [`${broken}\n\`\`\`json \n{"x":1}\n\`\`\`\n\`\`\`json\n${json}\n\`\`\``, 'code_block', true],
    [`${broken} text`, 'marker', false],
    [`\`\`\`json\n${plainName}\n\`\`\``, 'code_block', false],
    [`here: ${json} and {"manifest" more`, 'heuristic', true],
    [`here: ${plainName} and ${json}`, 'failed', false],
  ];
  for (const [text, method, found] of cases) {
    const extraction = extractAppPackage(text);
    expect([extraction.method, extraction.package], text).toEqual([
      method,
      found ? app : undefined,
    ]);
  }
  expect(buildOutputFormatErrorPrompt(extractAppPackage('nothing'))).toContain(
    '\nError: No KivoAppPackage found in response. Expected KIVO_APP_PUSH marker or JSON code block with manifest.\n\n##',
  );
});

test('a package survives a round trip through the workspace files', () => {
  const app = {
    manifest: { id: 'a', name: { en: 'A' } },
    html: '<p>',
    setup: { fields: [] },
    devlog: { appId: 'a', entries: [] },
  } satisfies KivoAppPackage;
  const { packageJson, html, status, ...more } = packageToFiles(app);
  expect([status, Object.keys(more)]).toEqual(['draft', ['setupJson', 'devlogJson']]);
  expect(packageFromFiles(packageJson, html, more)).toEqual(app);
  expect(packageFromFiles(packageJson, html, { dnaJson: '{', setupJson: '' })).toEqual({
    manifest: app.manifest,
    html,
  });
  expect(() => packageFromFiles(packageJson, html, { devlogJson: '{' })).toThrow(SyntaxError);
});

test('a legacy devlog becomes one entry', () => {
  const old = { appId: 'a', created: '2026-01-02', version: 3, original_intent: 'notes' };
  expect(parseDevlogJson(JSON.stringify(old))).toEqual({
    appId: 'a',
    createdAt: '2026-01-02',
    lastUpdated: '2026-01-02',
    entries: [{ timestamp: '2026-01-02', role: 'devedide', summary: 'App DNA v3: notes' }],
  });
  expect(parseDevlogJson('{"appId":"a"}')).toBeUndefined();
});

test('a feedback text inserts its values literally', () => {
  expect(fillFeedbackText('json_parse_error', { appId: 'a', detail: "$& {appId} $'" })).toBe(
    "[System] The file `apps/a/kivo.json` could not be parsed as valid JSON. Error: $& {appId} $'. Please fix the JSON syntax and save again.",
  );
});
