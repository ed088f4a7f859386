import type { Locale } from '../../../contracts/texts/translator.ts';

export interface MemoryCategory {
  level: 'l2' | 'l3';
  kind: string;
  label: Record<Locale, string>;
  table: string;
  where?: string;
  previewColumn: string;
  orderBy: string;
  sourceTypes: string[];
  affects: string[];
  /** Only the number of rows is shown. */
  sensitive: boolean;
}

const defaults = {
  level: 'l3' as const,
  previewColumn: 'summary',
  orderBy: 'created_at DESC',
  sourceTypes: ['conversation'],
  affects: ['kivoagent'],
  sensitive: false,
};
const facts = { level: 'l2', table: 'l2_facts', orderBy: 'observed_at DESC, fact_id ASC' } as const;

export const MEMORY_CATEGORIES: readonly MemoryCategory[] = [
  {
    kind: 'learnings',
    label: { en: 'Learned for the long term', zh: '学到的长期信息' },
    table: 'l3_learnings',
    previewColumn: 'statement',
    orderBy: 'updated_at DESC, learned_at DESC',
    sourceTypes: ['system', 'correction'],
  },
  {
    kind: 'profile',
    label: { en: 'About you', zh: '关于你的长期信息' },
    table: 'l3_profile',
    orderBy: 'updated_at DESC',
    sourceTypes: ['system'],
    affects: ['kivoagent', 'app_chat'],
    sensitive: true,
  },
  {
    kind: 'topics',
    label: { en: 'Frequent topics', zh: '常聊主题' },
    table: 'l3_topics',
    orderBy: 'updated_at DESC',
    affects: ['kivoagent', 'search'],
  },
  {
    kind: 'decisions',
    label: { en: 'Confirmed decisions', zh: '已确认的决定' },
    table: 'l3_decisions',
    orderBy: 'updated_at DESC, made_at DESC',
  },
  {
    kind: 'timeline',
    label: { en: 'Recent events', zh: '最近发生的事' },
    table: 'l3_timeline',
    sourceTypes: ['conversation', 'system'],
    affects: ['search'],
  },
  {
    kind: 'corrections',
    label: { en: 'Your corrections', zh: '你纠正过的内容' },
    table: 'corrections',
    sourceTypes: ['correction'],
    sensitive: true,
  },
  {
    kind: 'anchors',
    label: { en: 'Key facts', zh: '关键线索' },
    table: 'l3_anchors',
    previewColumn: 'evidence',
    affects: ['search'],
  },
  {
    kind: 'snapshot',
    label: { en: 'Latest summary', zh: '最近整理' },
    table: 'l3_snapshot',
    sourceTypes: ['system'],
    sensitive: true,
  },
  {
    ...facts,
    kind: 'domain_seed',
    label: { en: 'Knowledge of single apps', zh: '应用专属知识' },
    where: "carrier = 'domain_seed'",
    sourceTypes: ['domain_seed'],
    affects: ['specific_app', 'kivoagent'],
  },
  {
    ...facts,
    kind: 'facts',
    label: { en: 'Remembered facts', zh: '明确记住的事实' },
    where: "carrier != 'domain_seed'",
    sourceTypes: ['conversation', 'app'],
    affects: ['kivoagent', 'specific_app'],
    sensitive: true,
  },
].map((category) => ({ ...defaults, ...category }));
