import { defineTexts } from '../../contracts/texts/translator.ts';

/** The error and warning cards in a chat. */
export const errorCardTexts = defineTexts({
  safetyValve: { en: 'The task grew too long and was stopped', zh: '任务过长，已自动停止' },
  safetyValveHint: {
    en: 'Split it into smaller steps and ask for them one by one.',
    zh: '请把任务拆小一些，分几次完成。',
  },
  diskFull: { en: 'The disk is full', zh: '磁盘已满' },
  diskFullHint: {
    en: 'Make room on the disk, then try again.',
    zh: '请腾出磁盘空间，然后重试。',
  },
  temperature: { en: 'The model refuses the temperature setting', zh: '模型不接受当前的温度设置' },
  temperatureHint: {
    en: 'Set the temperature back to its default, or choose another model.',
    zh: '请在设置中恢复默认温度，或换一个模型。',
  },
  recoverable: { en: 'Something went wrong', zh: '遇到了一点问题' },
  recoverableHint: {
    en: 'You can try again or rephrase your request.',
    zh: '可以稍后重试，或者换个方式描述',
  },
  fatal: { en: 'Operation Failed', zh: '操作失败' },
  fatalHint: {
    en: 'Nothing of this conversation is lost. Try again.',
    zh: '对话内容不会丢失，请再试一次。',
  },
  reason: { en: 'Reason: {reason}', zh: '原因：{reason}' },
  unreadableError: { en: 'Failed to parse error data', zh: '解析错误' },
  openSettings: { en: '⚙ Open Settings', zh: '⚙ 打开设置' },
  stopPrevious: { en: '⏹ Stop previous task', zh: '⏹ 停止旧任务，重新开始' },
  previousStopped: { en: '✓ Stopped. You can continue now.', zh: '✓ 已停止，可以继续对话了' },
  upstreamDiagnosis: {
    en: 'Initial diagnosis: third-party model/API or upstream service instability.',
    zh: '初步诊断：第三方模型/API 链接或上游服务不稳定。',
  },
  openDiagnosis: {
    en: 'Initial diagnosis: inspect runtime-errors and network state next.',
    zh: '初步诊断：需要结合 runtime-errors 与网络状态继续排查。',
  },
  unreadableWarning: { en: 'Failed to parse warning data', zh: '解析警告失败' },
  showDetails: { en: '▼ Details', zh: '▼ 详情' },
  hideDetails: { en: '▲ Less', zh: '▲ 收起' },
});
