import { defineTexts } from '../../contracts/texts/translator.ts';

/** Approving an app's tool for scheduled runs. */
export const cronTexts = defineTexts({
  renewal: {
    en: 'This tool has changed since you allowed it. Scheduled runs can’t use it until you allow it again.',
    zh: '此工具在你授权后发生了变化，重新授权前，定时任务无法使用它。',
  },
  title: { en: 'Cron pre-authorization', zh: '定时任务预授权' },
  inputSchema: { en: 'Input schema', zh: '输入参数 schema' },
  tag: { en: 'Side-effect tag (required, 1–200 chars)', zh: '副作用描述（必填，1–200 字符）' },
  tagExamples: {
    en: 'e.g. send email / delete todo / call third-party API',
    zh: '例：发送邮件 / 删除待办 / 调用第三方 API',
  },
  tooLong: {
    en: 'Exceeds 200-char limit (current {length})',
    zh: '超出 200 字符上限（当前 {length}）',
  },
  notice: {
    en: '⚠ Once configured, the cron run will not prompt again. If the tool input schema changes later, runs will be rejected with -32004 (drift guard).',
    zh: '⚠ 配置完成后，定时任务运行时不会再弹确认。如果工具的输入 schema 后续被修改，运行将以 -32004 拒绝（防漂移）。',
  },
  cancel: { en: 'Cancel', zh: '取消' },
  confirm: { en: 'Generate & continue', zh: '生成指纹并继续' },
  pending: { en: 'Generating…', zh: '生成中…' },
  unavailable: {
    en: 'IPC channel unavailable',
    zh: 'IPC 通道不可用 (desktopAPI.cronComputeFingerprint)',
  },
  failed: { en: 'fingerprint compute failed', zh: '指纹生成失败' },
});
