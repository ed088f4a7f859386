import { defineTexts } from '../../contracts/texts/translator.ts';

export const feedbackTexts = defineTexts({
  entry: { en: 'Feedback', zh: '反馈BUG' },
  entryDetail: { en: 'Report a problem or suggest a change', zh: '报告问题或提出建议' },
  logsOnly: {
    en: 'No feedback service is set; only the log files can be viewed',
    zh: '未设置反馈服务，只能查看日志文件',
  },
  title: { en: 'Send Feedback', zh: '反馈 BUG' },
  description: {
    en: 'To help us diagnose issues, you can attach recent runtime logs. Sensitive info (IM content, API keys, emails, tokens) is filtered before upload.',
    zh: '为帮助我们更快定位问题，可一并上传最近的运行日志。日志已自动过滤敏感信息（如 IM 内容、API key、邮箱、token）。',
  },
  attachLogs: { en: 'Attach runtime logs', zh: '一并上传日志' },
  viewLogs: { en: 'View log files', zh: '查看日志文件' },
  cancel: { en: 'Cancel', zh: '取消' },
  continue: { en: 'Continue', zh: '继续反馈' },
  uploading: { en: 'Uploading logs...', zh: '正在上传日志...' },
  uploadFailed: {
    en: 'The feedback page has opened, but your logs could not be attached ({reason}).',
    zh: '反馈页面已打开，但日志未能上传（{reason}）。',
  },
  noService: {
    en: 'No feedback service is set for this copy of KivoStrell, so nothing can be sent.',
    zh: '此 KivoStrell 未设置反馈服务，无法发送。',
  },

  previewTitle: { en: 'Report to KivoStrell', zh: '反馈给 KivoStrell' },
  issue: { en: 'Issue:', zh: '问题：' },
  fix: { en: 'Fix:', zh: '建议：' },
  details: { en: 'What else is sent', zh: '一并发送的其他内容' },
  heavyRedaction: {
    en: 'Much of this report was redacted, so it may be hard to follow.',
    zh: '报告中较多内容已脱敏，可能不易理解。',
  },
  submit: { en: 'Submit', zh: '提交' },
  submitFailed: { en: 'The report was not sent. Please try again.', zh: '发送失败，请重试。' },
  disclaimer: {
    en: 'Nothing is sent until you submit. Keys and personal data that were recognised have been removed.',
    zh: '提交前不会发送任何内容。已识别的密钥和个人信息均已移除。',
  },
  sent: { en: 'Feedback sent. Thank you!', zh: '反馈已发送，谢谢！' },
});
