/** Who a marketplace entry is for. */
export type MarketEntryKind = 'app' | 'agent';

export const APP_CATEGORY_HINTS = {
  productivity: '效率办公 / tasks, notes, calendars, documents',
  tools: '实用工具 / converters, calculators, small utilities',
  development: '开发工具 / code, data formats, networking',
  creative: '创作设计 / drawing, writing, design',
  media: '影音图像 / audio, video, images',
  education: '学习教育 / studying, languages, reference',
  finance: '财务理财 / budgets, invoices, markets',
  lifestyle: '生活健康 / habits, health, travel, home',
  games: '游戏娱乐 / games and toys',
} as const;

type AppCategorySlug = keyof typeof APP_CATEGORY_HINTS;

export const MARKET_APP_CATEGORIES = Object.keys(APP_CATEGORY_HINTS) as readonly AppCategorySlug[];

export const MARKET_AGENT_CATEGORIES = [
  'research',
  'writing',
  'coding',
  'data',
  'automation',
  'communication',
] as const;

/** Empty for an entry that is not classified. */
export type MarketCategorySlug = AppCategorySlug | (typeof MARKET_AGENT_CATEGORIES)[number] | '';

export const APP_CATEGORY_SET: ReadonlySet<string> = new Set(MARKET_APP_CATEGORIES);
export const AGENT_CATEGORY_SET: ReadonlySet<string> = new Set(MARKET_AGENT_CATEGORIES);
