import { defineTexts } from '../../contracts/texts/translator.ts';

/** Confirmations, permissions and plans that the agent waits on. */
export const gateTexts = defineTexts({
  submit: { en: 'Submit', zh: '提交' },
  inputPlaceholder: { en: 'Type here...', zh: '输入内容...' },
  answeredOnTimeout: { en: '⏱ Auto: {option}', zh: '⏱ 超时自动: {option}' },
  tool: { en: 'Tool: {name}', zh: '工具：{name}' },
  allowOnce: { en: 'Allow Once', zh: '允许一次' },
  allowSession: { en: 'Allow This Session', zh: '允许本次会话' },
  allowAlways: { en: 'Always Allow', zh: '始终允许' },
  deny: { en: 'Deny', zh: '拒绝' },
  planTitle: { en: 'Execution Plan', zh: '执行计划' },
  highRisk: { en: 'High risk', zh: '高风险' },
  reject: { en: 'Reject', zh: '拒绝' },
  rejected: { en: '✕ Rejected', zh: '✕ 已拒绝' },
  edit: { en: 'Edit', zh: '修改' },
  editRequested: { en: '✏️ Edit requested', zh: '✏️ 已请求修改' },
  approve: { en: 'Approve', zh: '批准执行' },
  approved: { en: '✓ Approved', zh: '✓ 已批准' },
});
