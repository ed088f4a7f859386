import { defineTexts } from '../../contracts/texts/translator.ts';

/** Mentions in the main chat, and the cards of tasks between agents. */
export const a2aTexts = defineTexts({
  mentions: { en: 'Send to', zh: '发送给' },
  chooseTarget: {
    en: 'Choose a chat or app target after @ before sending.',
    zh: '输入 @ 后请选择一个会话或应用目标，再发送消息。',
  },
  ambiguous: {
    en: '@{target} matches multiple apps. Choose an explicit appId: {appIds}',
    zh: '@{target} 命中了多个应用，请选择明确的 appId：{appIds}',
  },
  listSeparator: { en: ', ', zh: '、' },
  unsupported: {
    en: '{name} has not migrated to the platform agent yet.',
    zh: '{name} 尚未接入平台 agent。',
  },
  preparing: { en: 'Preparing delivery to {name}: {text}', zh: '准备投递给 {name}：{text}' },
  sent: { en: 'Sent to {name}: {text}', zh: '已发送给 {name}：{text}' },
  deliveryFailed: { en: 'A2A delivery failed: {reason}', zh: 'A2A 投递失败：{reason}' },
  lost: { en: 'the request was interrupted', zh: '请求被中断' },
  emptyAnswer: { en: 'App agent completed.', zh: '应用 agent 已完成。' },
  task: { en: 'A2A task', zh: 'A2A 任务' },
  stop: { en: 'Stop', zh: '停止' },
  mainChat: { en: 'Main Chat', zh: '主 chat' },
});

export const a2aStatusTexts = defineTexts({
  pending: { en: 'Pending', zh: '等待投递' },
  queued: { en: 'Queued', zh: '等待处理' },
  delivered: { en: 'Delivered', zh: '已投递' },
  claimed: { en: 'Claimed', zh: '已领取' },
  running: { en: 'Running', zh: '处理中' },
  completed: { en: 'Completed', zh: '已完成' },
  failed: { en: 'Failed', zh: '失败' },
  cancelled: { en: 'Cancelled', zh: '已取消' },
  needs_user_input: { en: 'Needs input', zh: '待确认' },
});
