export interface MemoryCategory {
  level: 'l2' | 'l3';
  kind: string;
  label: string;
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
    label: '学到的长期信息',
    table: 'l3_learnings',
    previewColumn: 'statement',
    orderBy: 'updated_at DESC, learned_at DESC',
    sourceTypes: ['system', 'correction'],
  },
  {
    kind: 'profile',
    label: '关于你的长期信息',
    table: 'l3_profile',
    orderBy: 'updated_at DESC',
    sourceTypes: ['system'],
    affects: ['kivoagent', 'app_chat'],
    sensitive: true,
  },
  {
    kind: 'topics',
    label: '常聊主题',
    table: 'l3_topics',
    orderBy: 'updated_at DESC',
    affects: ['kivoagent', 'search'],
  },
  {
    kind: 'decisions',
    label: '已确认的决定',
    table: 'l3_decisions',
    orderBy: 'updated_at DESC, made_at DESC',
  },
  {
    kind: 'timeline',
    label: '最近发生的事',
    table: 'l3_timeline',
    sourceTypes: ['conversation', 'system'],
    affects: ['search'],
  },
  {
    kind: 'corrections',
    label: '你纠正过的内容',
    table: 'corrections',
    sourceTypes: ['correction'],
    sensitive: true,
  },
  {
    kind: 'anchors',
    label: '关键线索',
    table: 'l3_anchors',
    previewColumn: 'evidence',
    affects: ['search'],
  },
  {
    kind: 'snapshot',
    label: '最近整理',
    table: 'l3_snapshot',
    sourceTypes: ['system'],
    sensitive: true,
  },
  {
    ...facts,
    kind: 'domain_seed',
    label: '应用专属知识',
    where: "carrier = 'domain_seed'",
    sourceTypes: ['domain_seed'],
    affects: ['specific_app', 'kivoagent'],
  },
  {
    ...facts,
    kind: 'facts',
    label: '明确记住的事实',
    where: "carrier != 'domain_seed'",
    sourceTypes: ['conversation', 'app'],
    affects: ['kivoagent', 'specific_app'],
    sensitive: true,
  },
].map((category) => ({ ...defaults, ...category }));
