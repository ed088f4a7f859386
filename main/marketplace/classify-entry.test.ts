import { expect, onTestFinished, test } from 'vitest';
import { type ModelScript, startModelServer } from '../../testing/model-server.ts';
import { classifyMarketplaceEntry } from './classify-entry.ts';

const DEFAULT_REASON = '客户端 AI 已根据 manifest 分类';
const manifest = { id: 'app.local.snake', name: { en: 'Snake', 'zh-CN': '贪吃蛇' } };

async function classify(turns: ModelScript['turns'], fields = {}, timeoutMs?: number) {
  const model = await startModelServer({ turns });
  onTestFinished(model.close);
  const route = {
    provider: 'openai',
    protocol: 'openai-chat',
    baseUrl: model.url,
    apiKey: 'key',
    model: 'm',
  } as const;
  const options = { route, timeoutMs };
  const result = await classifyMarketplaceEntry(
    import.meta.dirname,
    { ...manifest, ...fields },
    options,
  );
  return { values: Object.values(result), request: model.requests[0]?.body };
}

test.each([
  [
    'Sure {ok}:\n```json\n{"category_slug":"games","confidence":1.7,"reason":" a } game "}\n```',
    ['games', 1, 'a } game'],
  ],
  [
    `{"category_slug":"tools","confidence":"high","reason":"${'x'.repeat(100)}"}`,
    ['tools', 0, 'x'.repeat(80)],
  ],
  // A category of agents.
  ['{"category_slug":"coding","confidence":0.9,"entry_kind":"agent"}', ['', 0, DEFAULT_REASON]],
  ['No idea.', ['', 0, DEFAULT_REASON]],
])('the model can only pick one of the candidates: %j', async (text, expected) => {
  const { values, request } = await classify([{ text }]);
  expect(values).toEqual(['app', ...expected]);
  expect(JSON.parse(request.messages[1].content).manifest_context_json).toContain('Snake');
});

test('without a model, or with one that stays silent, the entry is unclassified', async () => {
  const unconfigured = await classifyMarketplaceEntry(import.meta.dirname, manifest);
  expect(unconfigured.classification_reason).toBe('客户端暂无可用 AI 配置，仅完成使用对象判断');
  const { values } = await classify(() => new Promise(() => {}), { entry_kind: 'agent' }, 50);
  expect(values).toEqual(['agent', '', 0, expect.stringMatching(/^AI 分类暂不可用: ./)]);
});
