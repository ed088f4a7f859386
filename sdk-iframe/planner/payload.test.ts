import { expect, test } from 'vitest';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { inferPlannerCapabilityPlanFromText, PROSE_KEYWORDS } from './capability-inference.ts';
import { findJson } from './extract-json.ts';
import { fallbackPlannerPayloadFromPrompt, normalizePlannerPayloadCandidate } from './payload.ts';

test.each([
  ['Here:\n```JSON\n{"a":1}\n```\nand {"b":2}', { a: 1 }],
  ['an open { brace, then {"a":"\\"}"} and more', { a: '"}' }],
  ['{no json} {"a":{"b":2}}', { a: { b: 2 } }],
  ['none', undefined],
])('the JSON in %j is found', (text, value) => {
  expect(findJson(text)).toEqual(value);
});

test('an answer of unclosed braces or an unclosed fence is searched in linear time', () => {
  for (const text of ['{'.repeat(200_000), `\`\`\`${' '.repeat(200_000)}`]) {
    expect(cpuMsOf(() => findJson(text))).toBeLessThan(4000);
  }
});

test.each([
  ['click a client in the capital, hourly, in your native language', ['storage']],
  ['纯展示，调用API', ['host.network.fetch']],
  ['a landing page that can export files', []],
  ['wraps yt-dlp', ['storage', 'host.process.spawn']],
])('"%s" implies %j', (text, names) => {
  for (const keywords of [undefined, PROSE_KEYWORDS]) {
    expect(inferPlannerCapabilityPlanFromText(text, keywords).manifestCapabilities).toEqual(names);
  }
});

test.each([
  ['flash cards for Python', false, false],
  ['run a quiz on Python basics', false, false],
  ['Check that it runs.\nPython cards come first.', false, false],
  ['Python 语法学习卡片', false, false],
  ['a CLI cheat sheet', false, false],
  ['Git 命令速查表', false, false],
  ['历史进程时间线', false, false],
  ['an editor that runs Python code', true, false],
  ['a Python playground', true, false],
  ['在线运行 Python 代码', true, false],
  ['Python 代码运行器', true, false],
  ['wraps the git CLI', false, true],
  ['执行 git 命令并显示结果', false, true],
  ['启动本机进程', false, true],
])('"%s" needs Python: %s, a program: %s', (text, python, hostProcess) => {
  expect(inferPlannerCapabilityPlanFromText(text)).toMatchObject({
    python: { required: python },
    hostProcess: { required: hostProcess },
  });
});

test('only a program that keeps running needs a daemon', () => {
  const needsDaemon = (text: string) => inferPlannerCapabilityPlanFromText(text).daemon.required;
  expect(['商品后台管理页面', '切到后台时暂停计时', '启动后台服务'].map(needsDaemon)).toEqual([
    false,
    false,
    true,
  ]);
});

test("inferred capabilities are added to the model's own", () => {
  const capabilityPlan = {
    manifestCapabilities: ['Host.Network'],
    dependencies: ['@ffmpeg/ffmpeg', 'lodash', 'Lodash'],
    daemon: { required: 1 },
  };
  const request = { op: 'create', prompt: '新增下载视频、ffmpeg 转码和导出流程' } as const;
  expect(normalizePlannerPayloadCandidate({ plan: '1. a', capabilityPlan }, request)).toMatchObject(
    {
      steps: ['a'],
    },
  );
  expect(normalizePlannerPayloadCandidate({ steps: ['a'], capabilityPlan }, request)).toMatchObject(
    {
      capabilityPlan: {
        manifestCapabilities: ['host.network.fetch', 'storage', 'host.process.spawn'],
        dependencies: ['lodash'],
        daemon: { required: true },
        hostProcess: { required: true },
      },
    },
  );
});

test('a plan from the request alone takes its first sentence as the title', () => {
  const prompt = 'https://example.com/a 整理这个页面。再加一个列表';
  expect(fallbackPlannerPayloadFromPrompt({ op: 'create', prompt, locale: 'zh' })).toMatchObject({
    title: '整理这个页面',
    risks: [expect.any(String), expect.stringContaining('跨域')],
    fallback: { reason: 'planner_fallback' },
  });
});
