// `window.__cards`, for trying card designs in the console: `__cards.ask()`, `__cards.all()`.
import { clearConversation } from '../conversation.ts';
import { markChanged, transcript } from '../state.ts';
import type { Fields } from '../transcript/store/messages.ts';

const steps = [
  { label: '理解需求', state: 'done' },
  { label: '代码实现', state: 'active' },
  { label: '自测', state: 'pending' },
];

const samples: Record<string, Fields> = {
  kickoff: { understanding: '一个记录日常收支的记账本。', openQuestion: '需要预算提醒吗？' },
  working: { title: '正在写记账页面', steps, recentActions: ['搭好了列表'] },
  headsup: { upcomingQuestion: '统计按周还是按月？' },
  ask: {
    title: '账目怎么分类？',
    rationale: '之后也可以再改。',
    options: [
      { id: 'common', label: '用常见分类', recommended: true },
      { id: 'agent', label: '你来定', letme: true },
    ],
  },
  credential: { provider: '网盘', reason: '用来备份账本。', scope: ['保存文件'] },
  fallback: { steps },
  done: { appName: '记账本', features: ['记一笔', '分类统计'] },
  resume: { stoppedAt: '自测', preserved: ['需求', '页面'], needsAction: '确认分类' },
  pending: {
    items: [
      { id: 'a', text: '加上月度图表', semantic: 'append' },
      { id: 'b', text: '金额保留两位小数', semantic: 'correct' },
    ],
  },
  context: { target: '保存按钮' },
};

function add(cardType: string, payload: Fields): void {
  transcript.addCard(cardType, structuredClone(payload));
  markChanged();
}

export const debugCards = {
  ...Object.fromEntries(
    Object.entries(samples).map(([cardType, payload]) => [cardType, () => add(cardType, payload)]),
  ),
  add,
  clear: clearConversation,
  all() {
    for (const [cardType, payload] of Object.entries(samples)) add(cardType, payload);
  },
};
