import { defineTexts } from '../../contracts/texts/translator.ts';

/** The chat's cards for apps, assets, offers and the quota. */
export const cardTexts = defineTexts({
  create: { en: 'Created', zh: '已创建' },
  update: { en: 'Updated', zh: '已更新' },
  import: { en: 'Imported', zh: '已导入' },
  waits: { en: 'Changed', zh: '已修改' },
  open: { en: 'Open', zh: '打开' },
  openApp: { en: 'Open {name}', zh: '打开 {name}' },
  save: { en: 'Save', zh: '保存' },
  tested: { en: 'Tested: {goals}.', zh: '已测试：{goals}。' },
  untested: {
    en: 'It shows no errors, but nothing has tried what it is for.',
    zh: '没有发现错误，但还没有试用过它的主要功能。',
  },
  journeysChanged: {
    en: 'Tests that were changed along with it, or dropped: {goals}.',
    zh: '随之修改或删除的测试：{goals}。',
  },
  issues: { en: 'Issues?', zh: '遇到问题？' },
  page_frozen: { en: 'Page Frozen', zh: '页面无响应' },
  button_dead: { en: 'Button Dead', zh: '按钮没反应' },
  data_not_saving: { en: 'Data Lost', zh: '数据没保存' },
  content_stale: { en: 'Not Updated', zh: '内容没刷新' },
  layout_broken: { en: 'Layout Broken', zh: '页面混乱' },
  addFeature: { en: 'Add a new feature to this app: ', zh: '给这个应用加一个新功能：' },
  unreadableAsset: 'Failed to parse asset data',
  quotaTitle: { en: 'The free quota is used up', zh: '免费额度已用完' },
  quotaResetsIn: {
    en: 'It resets in {hours} h {minutes} min. With a key of your own you can continue now.',
    zh: '{hours} 小时 {minutes} 分钟后重置。使用自己的密钥可以立即继续。',
  },
  quotaResetsLater: {
    en: 'Try again later, or continue now with a key of your own.',
    zh: '请稍后再试，或使用自己的密钥立即继续。',
  },
  quotaIsReset: {
    en: 'It has been reset. Send your message again.',
    zh: '额度已重置，请重新发送。',
  },
});

export const runtimeInstallTexts = defineTexts({
  missing: { en: '{runtime} or a part of it is missing', zh: '缺少 {runtime} 或其组件' },
  reason: { en: 'The agent needs it to run this code.', zh: '运行这段代码需要它。' },
  automatic: { en: 'Download and install', zh: '自动下载并安装' },
  manual: { en: 'Install it myself', zh: '我自己安装' },
  skip: { en: 'Skip this time', zh: '这次跳过' },
  skipped: { en: 'Skipped installing {runtime}', zh: '已跳过安装 {runtime}' },
  retry: { en: 'Try again', zh: '重试' },
  askAgain: { en: 'Ask your question again.', zh: '请重新提问。' },
  partial: {
    en: 'Some office support packages could not be installed.',
    zh: '部分办公文档依赖未能安装。',
  },
  idle: { en: 'Preparing', zh: '准备中' },
  resolving: { en: 'Resolving source', zh: '查找下载源' },
  downloading: { en: 'Downloading', zh: '下载中' },
  verifying: { en: 'Verifying', zh: '校验完整性' },
  extracting: { en: 'Extracting', zh: '解压中' },
  'installing-packages': { en: 'Installing office support', zh: '安装办公文档依赖' },
  refreshing: { en: 'Refreshing runtime', zh: '刷新运行时' },
  success: { en: 'Installed', zh: '安装完成' },
  failed: { en: 'Install failed', zh: '安装失败' },
  cancelled: { en: 'Cancelled', zh: '已取消' },
});

export const setupCardTexts = defineTexts({
  keySaved: { en: 'Connect a model — API Key saved', zh: '连接模型 — API Key 已保存' },
  configuring: { en: 'Configuring {detail}', zh: '正在配置 {detail}' },
  installTitle: { en: 'Finish the setup', zh: '完成安装' },
  installText: { en: 'Run this command in a terminal:', zh: '请在终端中运行这条命令：' },
  installFooter: { en: 'Come back here when it has finished.', zh: '运行结束后请回到这里。' },
  copy: { en: 'Copy', zh: '复制' },
  successTitle: { en: 'Setup complete', zh: '设置完成' },
  successText: { en: 'You can start chatting now.', zh: '现在可以开始对话了。' },
  cobbeltTitle: { en: 'Set up Cobbelt', zh: '安装 Cobbelt' },
  cobbeltText: { en: 'Cobbelt runs the agent in a sandbox.', zh: 'Cobbelt 让智能体在沙箱中运行。' },
  cobbeltDownloadNote: { en: 'It is a separate download.', zh: '它需要单独下载。' },
  cobbeltSafetyNote: {
    en: 'A sandbox keeps the agent’s work apart from your own files.',
    zh: '沙箱会把智能体的操作与你的文件隔开。',
  },
  cobbeltPairHint: {
    en: 'After installing it, come back to pair it.',
    zh: '安装后请回到这里配对。',
  },
  cobbeltDownload: { en: 'Download Cobbelt', zh: '下载 Cobbelt' },
});
