import { defineTexts } from '../../contracts/texts/translator.ts';

/** The composer's model controls, and the dialog that sets a route from the chat. */
export const modelSelectorTexts = defineTexts({
  notConfigured: { en: 'Not configured', zh: '未配置' },
  locked: {
    en: 'Model switching is locked while a task is running',
    zh: '当前任务进行中，完成后才能切换模型',
  },
  context: { en: 'Context: {percent}%', zh: '上下文使用: {percent}%' },
  models: { en: 'Models', zh: '模型' },
  ring: { en: 'Context utilization (click for details)', zh: '上下文使用率（点击查看详情）' },
  usage: { en: 'CONTEXT USAGE', zh: '上下文使用' },
  used: { en: 'Used / Window', zh: '已用 / 上限' },
  compactAt: { en: 'Compact at', zh: '压缩阈值' },
  maxOutput: { en: 'Max output', zh: '输出上限' },
  totalUsed: { en: 'Total used', zh: '累计 token' },
  nearLimit: {
    en: 'Near limit — consider /new to start fresh',
    zh: '即将到达上限，建议 /new 开启新会话',
  },
  overHalf: {
    en: 'Over halfway — watch context accumulation',
    zh: '使用过半，注意上下文累积',
  },

  connect: { en: 'Connect a model', zh: '连接模型' },
  mode: { en: 'Connection', zh: '连接方式' },
  direct: { en: 'Provider', zh: '服务商' },
  proxy: { en: 'Relay', zh: '中转' },
  baseUrl: { en: 'Base URL', zh: '接口地址' },
  detected: { en: 'Recognised from the key', zh: '已根据密钥识别' },
  fetching: { en: 'Loading models', zh: '正在获取模型' },
  cancel: { en: 'Cancel', zh: '取消' },
  save: { en: 'Save', zh: '保存' },
  saved: { en: 'Saved', zh: '已保存' },
  needsProvider: { en: 'Choose a provider.', zh: '请选择服务商。' },
  needsBaseUrl: {
    en: 'Enter a base URL that starts with http:// or https://.',
    zh: '请输入以 http:// 或 https:// 开头的接口地址。',
  },
  needsModel: { en: 'Choose a model.', zh: '请选择模型。' },
  needsKey: { en: 'Enter the API key for this address.', zh: '请输入该地址的 API 密钥。' },
  saveFailed: { en: 'Could not save. {reason}', zh: '保存失败。{reason}' },
  configured: {
    en: 'KivoStrell is configured. You can start chatting now ✨',
    zh: '已完成 KivoStrell 的配置，现在你可以开始对话了 ✨',
  },

  quickKey: { en: 'Quick get key', zh: '快速获取密钥' },
  moreProviders: { en: 'More +{count}', zh: '更多 +{count}' },
  fewerProviders: { en: 'Less', zh: '收起' },
  sidebarSettings: { en: 'Settings', zh: '设置' },
  online: { en: 'Online', zh: '在线' },
});
