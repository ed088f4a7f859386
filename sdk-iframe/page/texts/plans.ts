import { defineTexts } from '../../../contracts/texts/translator.ts';

export const planTexts = defineTexts({
  proposed: { en: 'Here is my plan:', zh: '我先给你一个执行方案：' },
  revised: { en: 'I have revised the plan as you asked:', zh: '我按你的意见改了一版方案：' },
  steps: { en: 'Steps:', zh: '步骤：' },
  howToAnswer: {
    en: 'Reply “continue” and I will start. I take any other reply as feedback and plan again.',
    zh: '回复“继续”我就开始执行；直接回复其它内容，我会当作修改意见重新规划。',
  },
  readOnly: {
    en: 'I am planning first. Nothing is written, installed or merged until you approve.',
    zh: '我正在先做只读规划，批准前不会写文件、安装或合并。',
  },
  generating: { en: 'Writing the plan...', zh: '正在生成执行方案...' },
  revising: { en: 'I am revising the plan.', zh: '我正在按你的意见重新生成方案。' },
  regenerate: { en: 'Regenerate the plan', zh: '重新生成方案' },
  continued: { en: 'Continue', zh: '继续执行' },
  approved: { en: 'Plan approved', zh: '已批准方案' },
  cancelled: { en: 'The plan was cancelled.', zh: '已取消执行方案。' },
  replyFailed: { en: 'That did not work. Please try again.', zh: '方案操作失败，请重试。' },
  actionFailed: { en: 'That did not work.', zh: '方案操作失败' },
});
