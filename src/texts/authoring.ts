import { defineTexts } from '../../contracts/texts/translator.ts';

export const authoringTexts = defineTexts({
  chat: { en: 'App builder chat', zh: '创建助手对话' },
  message: { en: 'Message', zh: '消息' },
  messageHint: { en: 'Tell me what you would like', zh: '想做点什么？一句话说给我听' },
  starting: { en: 'Starting the app builder', zh: '正在启动创建助手' },
  reconnecting: {
    en: 'The app builder was disconnected. Reconnecting…',
    zh: '创建助手页面断开了，正在重新连接。',
  },
  notStarted: { en: 'The app builder could not start', zh: '创建助手没能启动' },
  disabled: {
    en: 'The app builder is unavailable. Restart KivoStrell or check the SDK iframe service.',
    zh: '创建助手未启用，请重启应用或检查 SDK iframe 服务。',
  },
  needsModel: { en: 'Set up an AI model first', zh: '请先配置 AI 模型' },
  needsModelHint: {
    en: 'The app builder needs one. Your request is kept and goes on once the model is there.',
    zh: '创建助手需要模型才能工作。你的需求已经保留，配置好之后会继续。',
  },
  retry: { en: 'Try again', zh: '重试' },
  couldNotContinue: { en: 'The app builder could not continue.', zh: '创建助手暂时没能继续。' },
  modelRefused: {
    en: '{model} declined this request. Reword it, or choose another model.',
    zh: '{model} 拒绝了这个请求。请换个说法，或选择其他模型。',
  },
  sidecarFailed: {
    en: 'The protocol proxy could not start: {reason}',
    zh: 'protocol-proxy sidecar 启动失败: {reason}',
  },

  handingOver: {
    en: 'Your request goes to the app builder, which opens in a draft of its own.',
    zh: '需求整理后会交给创建助手，并在新的草稿中打开。',
  },
  handedOver: {
    en: 'Passed on to the editor of “{name}”.',
    zh: '已交给「{name}」的修改对话。',
  },

  welcome: { en: 'What would you like to build?', zh: '想做一个什么应用？' },
  describe: { en: 'Describe your app', zh: '描述你想要的应用' },
  start: { en: 'Start creating', zh: '开始创建' },
  addFiles: { en: 'Add files', zh: '添加文件' },
  addFolder: { en: 'Add a folder', zh: '添加文件夹' },
  removeAttachment: { en: 'Remove {name}', zh: '移除 {name}' },
  fromFiles: { en: 'Create an app based on the attached files', zh: '请根据我附加的文件创建应用' },
  uploadFailed: { en: 'Could not be attached: {names}', zh: '以下文件未能附加：{names}' },
  unnamed: { en: 'Creating app', zh: '创建中应用' },

  todoList: { en: 'Todo list', zh: '待办清单' },
  pomodoro: { en: 'Pomodoro', zh: '番茄钟' },
  dashboard: { en: 'Data dashboard', zh: '数据看板' },
  websiteClone: { en: 'Website clone', zh: '网站克隆' },
  websiteClonePrompt: {
    en: 'Clone this website. First render the page in a browser and grab the full HTML source (including CSS/JS references), then analyse the structure and styles before starting the rewrite. Website URL: ',
    zh: '克隆这个网站，先用浏览器渲染页面把完整 HTML 源码（含 CSS/JS 引用）抓下来仔细分析结构和样式，再开始改写。网站地址：',
  },
  repositoryClone: { en: 'GitHub clone', zh: '转写GitHub项目' },
  repositoryClonePrompt: {
    en: 'Transcribe this GitHub project into an KivoStrell app. First clone the source locally, then read it carefully before writing the app. Repo URL: ',
    zh: '转写这个 GitHub 项目为 KivoStrell 应用，先把项目源码克隆下来，再仔细阅读源码。项目地址：',
  },

  saveSkill: {
    en: 'Download the kivoapp skill for your own AI tool',
    zh: '下载 kivoapp skill，用你自己的 AI 工具创建',
  },
  skillSaved: { en: 'The skill file was saved.', zh: 'skill 文件已保存。' },
  skillUnavailable: {
    en: 'Download bridge is unavailable. Please try again.',
    zh: '下载通道不可用，请稍后重试。',
  },
  skillFailed: { en: 'Failed to download skill', zh: '下载 skill 失败' },

  stop: { en: 'Stop', zh: '停止创建' },
  stopTooltip: { en: 'Stop creation', zh: '停止当前创建' },
  awaitingPlan: { en: 'Waiting for you to confirm the plan', zh: '等待确认方案' },
  awaitingPlanHint: {
    en: 'Reply “continue” on the left to start writing and installing',
    zh: '在左侧回复“继续”后开始写入和安装',
  },
  awaitingAnswer: { en: 'A question is waiting for you', zh: '有一个问题等你回答' },
  awaitingAnswerHint: {
    en: 'Answer it in the chat on the left, and the work goes on',
    zh: '在左侧聊天中回答后，就会继续创建',
  },
  stillTested: { en: 'Still being tested', zh: '仍在测试中' },
  awaitingPreview: { en: 'Your app will appear here', zh: '等待预览就绪' },
  awaitingPreviewHint: {
    en: 'The preview opens as soon as the app is installed',
    zh: '应用装好后，预览会在这里打开',
  },
  unfinished: { en: 'The app was not finished', zh: '应用创建未完成' },
  unfinishedHint: {
    en: 'See the chat on the left for details, or describe the app again to retry',
    zh: '你可以在左侧聊天中查看详情，或重新描述需求再次创建',
  },

  installBesideOwn: {
    en: 'Found a Claude Code CLI on your system, but it does not support KivoStrell CLI chat arguments. KivoStrell will install a compatible copy under ~/.kivostrell/bin/claude without touching your existing install. Continue?',
    zh: '在你的系统中检测到 Claude Code CLI，但它不支持 KivoStrell 的 CLI 对话参数。KivoStrell 会再装一份兼容版本到 ~/.kivostrell/bin/claude（不会动你已有的安装），继续？',
  },
  installBundled: {
    en: 'Claude Code CLI was not found. KivoStrell will install its bundled Claude Code CLI to ~/.kivostrell/bin/claude. Continue?',
    zh: '未检测到 Claude Code CLI。KivoStrell 会把内置 Claude Code CLI 安装到 ~/.kivostrell/bin/claude，继续？',
  },
  installDownload: {
    en: 'Claude Code CLI was not found. KivoStrell will download the pinned native package from npm official or Taobao mirrors and verify sha512 integrity without running install scripts. Continue?',
    zh: '未检测到 Claude Code CLI。KivoStrell 将从官方 npm 或淘宝源下载固定版本原生包并校验 sha512 integrity，不执行安装脚本。继续？',
  },
  installUnavailable: {
    en: 'Claude Code CLI install bridge is unavailable.',
    zh: 'Claude Code CLI 安装通道不可用。',
  },
  installFailed: {
    en: 'Claude Code CLI install failed: {reason}',
    zh: 'Claude Code CLI 安装失败：{reason}',
  },
});

export const creationCanvasTexts = defineTexts({
  conceiving: { en: 'Thinking about your app...', zh: '正在构思你的应用...' },
  gathering: { en: 'Gathering ideas...', zh: '灵感汇聚中...' },
  takingShape: { en: 'The idea is taking shape...', zh: '创意开始成形...' },
  frame: { en: 'Building the frame...', zh: '正在搭建应用框架...' },
  layout: { en: 'Laying out the page...', zh: '布局逐渐清晰...' },
  components: { en: 'Adding the components...', zh: '组件陆续就位...' },
  details: { en: 'Working on the details...', zh: '正在完善界面细节...' },
  colors: { en: 'Refining colors and type...', zh: '色彩与排版优化中...' },
  almostDone: { en: 'Almost done...', zh: '即将完成...' },
  appearing: { en: 'Coming right up...', zh: '即将呈现...' },
  ready: { en: '✓ Your app is ready!', zh: '✓ 你的应用已就绪！' },
});
