import { defineTexts } from '../../contracts/texts/translator.ts';

/** The error and warning cards in a chat. */
export const errorCardTexts = defineTexts({
  invalidKey: { en: 'The model needs a valid API key', zh: '模型需要有效的 API Key' },
  invalidKeyHint: {
    en: 'Connect a model or check its key in the settings, then try again.',
    zh: '请在设置中连接模型或检查 API Key，然后再试一次。',
  },
  rateLimit: { en: 'Too many requests', zh: '请求太频繁了' },
  rateLimitHint: {
    en: 'The model provider limits requests for now. Wait a moment and try again.',
    zh: '模型服务暂时限制了请求，请稍等一会儿再试。',
  },
  contextLength: { en: 'This conversation has become too long', zh: '对话太长了' },
  contextLengthHint: {
    en: 'It no longer fits into the model. Start a new one with /new to go on.',
    zh: '已超出模型能处理的长度。输入 /new 开始新会话即可继续。',
  },
  upstreamUnstable: { en: 'The model service is unstable', zh: '模型服务不稳定' },
  upstreamUnstableHint: {
    en: 'The provider or gateway does not answer properly. Try again later or choose another model.',
    zh: '第三方模型服务或网关暂时没有正常响应，请稍后重试，或在设置中换一个模型。',
  },
  safetyValve: { en: 'The task grew too long and was stopped', zh: '任务过长，已自动停止' },
  safetyValveHint: {
    en: 'Split it into smaller steps and ask for them one by one.',
    zh: '请把任务拆小一些，分几次完成。',
  },
  network: { en: 'The network does not answer', zh: '网络连接有问题' },
  diskFull: { en: 'The disk is full', zh: '磁盘已满' },
  diskFullHint: {
    en: 'Make room on the disk, then try again.',
    zh: '请腾出磁盘空间，然后重试。',
  },
  networkHint: {
    en: 'Check your connection and proxy settings, then try again.',
    zh: '请检查网络或代理设置，然后重试。',
  },
  temperature: { en: 'The model refuses the temperature setting', zh: '模型不接受当前的温度设置' },
  temperatureHint: {
    en: 'Set the temperature back to its default, or choose another model.',
    zh: '请在设置中恢复默认温度，或换一个模型。',
  },
  invalidRequest: { en: 'The model refused this request', zh: '模型拒绝了这次请求' },
  invalidRequestHint: {
    en: 'Rephrase your request, or choose another model.',
    zh: '请换个说法或换一个模型再试。',
  },
  recoverable: { en: 'Something went wrong', zh: '遇到了一点问题' },
  recoverableHint: {
    en: 'You can try again or rephrase your request.',
    zh: '可以稍后重试，或者换个方式描述',
  },
  fatal: { en: 'Operation Failed', zh: '操作失败' },
  fatalHint: { en: 'Please start a new conversation and try again.', zh: '请重新开始对话再试试' },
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
