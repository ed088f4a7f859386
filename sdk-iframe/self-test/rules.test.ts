import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { inferArtifactPolicy, newArtifactInfo } from './artifacts.ts';
import { contrastRatio } from './contrast.ts';
import { DebugSandboxGates } from './debug-sandbox-gates.ts';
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

test('a page that reports a failure blocks; one that counts or labels failures does not', () => {
  const blocks = (text: string) => collectMatchingStrings({ dom: { text } }).length > 0;
  const reports = [
    'Error: x is not defined',
    'Error\nSomething went wrong',
    'Error: 404',
    'Error message: no such table',
    'Error handling request',
    'Error log: no such table',
    'Network error',
    'Failed to load',
    'Failed to load settings',
    'Failed loading items',
    'Failed requests: /api/items',
    'Load failed (404)',
    'Failed: 500',
    'Failed 3 times',
    'Connection status\nFailed',
    'Loaded 5 of 8 feeds, 3 failed',
    'Error rate: 2%\nFailed to load the chart',
    '0 failed\nUpload failed',
    'Total: 0\nFailed to load tasks',
    'Save failed\nCompleted',
    '加载失败',
    '加载失败，请重试 3 次',
    '操作失败次数过多',
    '失败：404',
    '出错：存储读取失败',
  ];
  const labels = [
    '0 failed',
    'Tests: 12 passed, 3 failed, 1 skipped',
    'Passed 12 Failed 3 Skipped 1',
    'Passed\n12\nFailed\n3',
    '12\nPassed\n3\nFailed',
    'Failed (2)',
    'No errors',
    'No error',
    'No tests failed',
    'Error rate',
    'Error rate: 0.4%',
    'Margin of error: ±3%',
    'Exception handling\nLists',
    'Failed logins: 3',
    'Failed login attempts\n17',
    'There were 3 failed jobs today',
    'All\nPassed\nFailed',
    'backup-1\tCompleted\t2:00\nbackup-2\tFailed\t3:00',
    'Gift registry',
    '错误率 2%',
    '下载失败率：2%',
    '成功：12 失败：3',
    '处理失败：0 个',
  ];
  expect(reports.filter((text) => !blocks(text))).toEqual([]);
  expect(labels.filter(blocks)).toEqual([]);
});

test('work under way blocks; a state of items does not', () => {
  const pending = [
    '处理中',
    '处理中...\n已完成',
    '已完成\n加载中',
    'Processing',
    'Done\nLoading…',
    '视频处理中\n已完成',
  ];
  const states = [
    '全部\n待处理 (2)\n处理中 (1)\n已完成',
    'All\nProcessing\nShipped',
    '#12\tProcessing\n#13\tDelivered',
    '#1 处理中\n#2 已完成',
  ];
  const isPending = (text: string) => collectPendingStatusStrings(text).length > 0;
  expect(pending.filter((text) => !isPending(text))).toEqual([]);
  expect(states.filter(isPending)).toEqual([]);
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
