import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { inferArtifactPolicy, newArtifactInfo } from './artifacts.ts';
import { contrastRatio } from './contrast.ts';
import { DebugSandboxGates } from './debug-sandbox-gates.ts';
import { findFailureMarker } from './failure-markers.ts';
import { missingCapabilityBlockers, runtimeErrorBlockers } from './log-blockers.ts';
import { collectMatchingStrings, collectPendingStatusStrings } from './text-blockers.ts';
import { createSelfTestTranslator } from './texts.ts';

test('contrast is computed for the colour forms that it knows, and for no others', () => {
  const cases = [
    ['rgb(118, 118, 118)', '#fff', '4.54'],
    ['#777777', 'white', '4.48'],
    ['oklch(1 0 0)', 'rgb(242 242 247 / 50%)', '1.12'],
    ['oklch(0.7 0.15 0.5turn)', 'oklch(70% 0.15 200grad)', '1.00'],
    ['hsl(0 0% 0%)', '#fff', undefined],
    ['#fff', '', undefined],
  ] as const;
  for (const [text, surface, ratio] of cases)
    expect(contrastRatio(text, surface)?.toFixed(2), text).toBe(ratio);
});

test('shown text blocks; element names, source code and encoded data do not', () => {
  const dom = {
    tree: { id: 'error', class: 'error-banner loading', children: ['failed'] },
    screenshot: `failed loading ${'A'.repeat(300)}`,
    html: '<p>正在处理</p>',
    text: '出错：存储读取失败',
    status: '正在下载视频',
    title: 'Running log',
  };
  expect(collectMatchingStrings({ dom })).toEqual(['text: 出错：存储读取失败']);
  expect(collectPendingStatusStrings(dom)).toEqual(['pending-status: 正在下载视频']);
});

test('what a page says after the test has typed is a failure, not what it has said before', () => {
  const hint = '不支持长链接。失败：0';
  const marker = (answer: string) =>
    findFailureMarker({ before: hint, after: `${hint}\n${answer}`, hadRealInput: true });
  expect(marker('下载失败，请重试')).toBe('下载失败');
  expect(marker('失败：3')).toBeUndefined();
});

test('a blocker quotes the words that it found, however far down a page they are', () => {
  const list = 'An entry\n'.repeat(100);
  const dom = { text: `${list}Failed to load the rest\nRetry` };
  expect(collectMatchingStrings({ dom })).toEqual(['text: Failed to load the rest\nRetry']);
  expect(collectPendingStatusStrings(`${list}Loading`)).toEqual(['pending-status: Loading']);
});

test('a capability that the user has switched off is not held against the app', () => {
  const detail = { errorCode: 'PERMISSION_DENIED', message: 'database capability required' };
  const log = [{ event_type: 'sandbox_observer', action: 'db.exec', detail }];
  expect(missingCapabilityBlockers(log, ['ui'])).toHaveLength(1);
  expect(missingCapabilityBlockers(log, ['database'])).toEqual([]);
});

test('what the main copy does while the user has it open is not held against an edit', () => {
  const detail = { errorCode: 'PERMISSION_DENIED', message: 'database capability required' };
  const blockersOf = (copy: object) => [
    ...runtimeErrorBlockers([{ sample: { message: 'x is not defined', ...copy } }]),
    ...missingCapabilityBlockers(
      [{ event_type: 'sandbox_observer', action: 'db.exec', detail: { ...detail, ...copy } }],
      [],
    ),
  ];
  expect(blockersOf({})).toHaveLength(2);
  expect(blockersOf({ isOfMain: true })).toEqual([]);
});

test('a media app has produced nothing until it writes a finished file of a plausible size', () => {
  const policy = { kind: 'media', defaultMinBytes: 102_400, label: '' } as const;
  const snapshot = (sizes: Record<string, number>) =>
    new Map(Object.entries(sizes).map(([path, size]) => [path, { size, mtimeMs: 1 }]));
  const old = { 'old.mp4': 1e6 };
  const litter = { ...old, 'a.json': 2000, 'b.mp4': 90_000, 'c.mp4.part': 1e6 };
  expect(newArtifactInfo(snapshot(old), snapshot(litter), policy)).toBeNull();
  expect(newArtifactInfo(snapshot(old), snapshot({ ...litter, 'd.png': 600 }), policy)?.path).toBe(
    'd.png',
  );
});

test('a text file counts as output when the request, the manifest or the page speaks of one', async () => {
  const workspace = mkdtempSync(join(tmpdir(), 'kivo-artifacts-'));
  onTestFinished(() => rmSync(workspace, { recursive: true }));
  const script = '<script>JSON.parse("<video>")</script>';
  const cases: [goal: string, manifest: object, counts: boolean, page?: string][] = [
    ['Export my list of videos as CSV', {}, true],
    ['把视频列表导出为表格', {}, true],
    ['Cut my videos', { outputContract: [{ type: 'fs.write', path: 'cuts.srt' }] }, true],
    ['Cut my videos', { entry: 'index.html', description: 'Cuts videos' }, false],
    ['Change the title of my video list', {}, true, '<button>Export CSV</button>'],
  ];
  for (const [goal, manifest, counts, page = ''] of cases) {
    writeFileSync(join(workspace, 'index.html'), script + page);
    writeFileSync(join(workspace, 'manifest.json'), JSON.stringify(manifest));
    const policy = await inferArtifactPolicy(workspace, goal, createSelfTestTranslator('en'));
    const written = new Map([['list.csv', { size: 90, mtimeMs: 1 }]]);
    expect(newArtifactInfo(new Map(), written, policy) !== null, goal).toBe(counts);
  }
});

test('without a desktop the app neither passes nor takes the blame', async () => {
  const request = {
    appId: 'app.local.a',
    runId: 'r',
    cwd: '/nowhere',
    appDataRoot: '/nowhere',
    functionalInput: 'goal',
  };
  const gates = new DebugSandboxGates({
    locale: 'en',
    callBridge: async () => ({ ok: false, status: 0, json: null, error: 'ECONNREFUSED' }),
  });
  expect(await gates.collectVisualRuntimeEvidence(request)).toMatchObject({
    functionalSucceeded: false,
    functionalFailure: expect.stringMatching(/^The desktop could not be reached.*ECONNREFUSED/),
    functionalFailureCategory: 'desktop_unavailable',
  });
});
