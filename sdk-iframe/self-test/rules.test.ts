import { expect, test } from 'vitest';
import { newArtifactInfo } from './artifacts.ts';
import { contrastRatio } from './contrast.ts';
import { DebugSandboxGates } from './debug-sandbox-gates.ts';
import { missingCapabilityBlockers } from './log-blockers.ts';
import { collectMatchingStrings, collectPendingStatusStrings } from './text-blockers.ts';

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

test('a capability that the user has switched off is not held against the app', () => {
  const detail = { errorCode: 'PERMISSION_DENIED', message: 'database capability required' };
  const log = [{ event_type: 'sandbox_observer', action: 'db.exec', detail }];
  expect(missingCapabilityBlockers(log, ['ui'])).toHaveLength(1);
  expect(missingCapabilityBlockers(log, ['database'])).toEqual([]);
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
