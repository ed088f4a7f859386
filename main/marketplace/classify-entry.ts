// Picks a release's category with one short model request. Without one, the publish goes on.
import { readdirSync } from 'node:fs';
import { resolveLocalizedString } from '../../contracts/locales.ts';
import { parseJson } from '../../contracts/markers/grammar.ts';
import {
  APP_CATEGORY_HINTS,
  MARKET_AGENT_CATEGORIES,
  MARKET_APP_CATEGORIES,
  type MarketCategorySlug,
  type MarketEntryKind,
} from '../../contracts/marketplace/categories.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isOneOf, isRecord } from '../../contracts/records.ts';
import { getLlmConfig } from '../engine-bridge/engine-bridge.ts';

interface EntryClassification {
  entry_kind: MarketEntryKind;
  category_slug: MarketCategorySlug;
  classification_confidence: number;
  classification_reason: string;
}

type Manifest = Record<string, unknown>;
type Route = NonNullable<ReturnType<typeof getLlmConfig>>;

const SYSTEM_PROMPT =
  '你是 KivoStrell 应用集市的分类器。entry_kind 已由客户端规则确定，不能修改。只从给定候选 slug 中选一个二级分类。必须只输出 JSON。';
const MAX_CONTEXT_LENGTH = 4_000;
const CANDIDATES = { app: MARKET_APP_CATEGORIES, agent: MARKET_AGENT_CATEGORIES };

export async function classifyMarketplaceEntry(
  appDir: string,
  manifest: Manifest,
  { route = getLlmConfig(), timeoutMs = 20_000 } = {},
): Promise<EntryClassification> {
  const entry_kind = readMarketplaceEntryKind(manifest);
  const unclassified = (reason: string): EntryClassification => ({
    entry_kind,
    category_slug: '',
    classification_confidence: 0,
    classification_reason: reason,
  });
  if (!route) return unclassified('客户端暂无可用 AI 配置，仅完成使用对象判断');

  let reply: string;
  try {
    reply = await complete(route, describeTask(entry_kind, appDir, manifest), timeoutMs);
  } catch (error) {
    return unclassified(`AI 分类暂不可用: ${messageOf(error).slice(0, 60) || 'unknown'}`);
  }
  const { category_slug, confidence, reason } = extractJsonObject(reply) ?? {};
  const given = typeof reason === 'string' ? reason.trim().slice(0, 80) : '';
  const result = unclassified(given || '客户端 AI 已根据 manifest 分类');
  if (!isOneOf<MarketCategorySlug>(CANDIDATES[entry_kind], category_slug)) return result;
  const classification_confidence =
    typeof confidence === 'number' ? Math.min(1, Math.max(0, confidence)) : 0;
  return { ...result, category_slug, classification_confidence };
}

/** An app that merely has an agent beside its page is still an app. */
function readMarketplaceEntryKind(manifest: Manifest): MarketEntryKind {
  return manifest.entry_kind === 'agent' ? 'agent' : 'app';
}

function describeTask(entry_kind: MarketEntryKind, appDir: string, manifest: Manifest): string {
  const context = {
    id: manifest.id,
    name: resolveLocalizedString(manifest.name, 'en'),
    description: resolveLocalizedString(manifest.description ?? manifest.summary, 'en'),
    capabilities: manifest.capabilities,
    files: readdirSync(appDir).filter((name) => !name.startsWith('.')),
  };
  return JSON.stringify({
    task: 'classify_marketplace_entry',
    entry_kind,
    allowed_category_slugs: CANDIDATES[entry_kind],
    category_hints:
      entry_kind === 'app'
        ? CANDIDATES.app.map((slug) => ({ slug, label: APP_CATEGORY_HINTS[slug] }))
        : CANDIDATES.agent.map((slug) => ({ slug })),
    output_schema: {
      category_slug: 'one allowed slug or empty string when truly uncertain',
      confidence: 'number 0..1',
      reason: 'short Chinese reason, <= 40 chars',
    },
    manifest_context_json: JSON.stringify(context).slice(0, MAX_CONTEXT_LENGTH),
  });
}

async function complete({ model, ...route }: Route, task: string, timeoutMs: number) {
  const signal = AbortSignal.timeout(timeoutMs);
  const { createProvider } = await import('@kivostrell/kivoagent');
  const { provider, dispose } = await createProvider(route);
  try {
    const messages = [
      { role: 'system' as const, content: SYSTEM_PROMPT },
      { role: 'user' as const, content: task },
    ];
    const request = { model, messages, temperature: 0, maxTokens: 260, signal };
    let text = '';
    for await (const piece of provider.chat({ ...request, toolChoice: 'none' })) text += piece.text;
    return text;
  } finally {
    await dispose().catch(() => {});
  }
}

/** The first JSON object in a reply, which may be wrapped in prose or in a code fence. */
function extractJsonObject(text: string): Record<string, unknown> | undefined {
  const ends = [...text.matchAll(/\}/g)].map((match) => match.index + 1);
  for (const { index: start } of text.matchAll(/\{/g)) {
    const found = ends.map((end) => parseJson(text.slice(start, end))).find(isRecord);
    if (found) return found;
  }
  return undefined;
}
