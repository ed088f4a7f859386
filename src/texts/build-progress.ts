import { defineTexts } from '../../contracts/texts/translator.ts';

/** The milestones and log lines of a build, and its card. The phase labels are `buildPhase`. */
export const buildTexts = defineTexts({
  startCreate: { en: 'Starting build...', zh: '开始创建应用...' },
  startUpdate: { en: 'Starting update...', zh: '开始修改应用...' },
  understanding: { en: 'Understanding request...', zh: '正在理解需求...' },
  read: { en: 'Analyzing project files...', zh: '正在分析项目文件...' },
  write: { en: 'Writing app code...', zh: '正在编写应用代码...' },
  exec: { en: 'Testing the app...', zh: '正在测试运行效果...' },
  search: { en: 'Looking up references...', zh: '正在查找相关内容...' },
  other: { en: 'Processing...', zh: '正在处理...' },
  doneCreate: { en: 'Your app is ready!', zh: '应用已创建好了！' },
  doneUpdate: { en: 'Changes applied!', zh: '修改完成！' },
  failed: { en: 'Error occurred', zh: '遇到问题' },
  failedMessage: { en: 'Something went wrong, please retry', zh: '创建遇到问题，请重试' },
  stalled: {
    en: '⚠️ Task timed out — KivoStrell has not responded for {minutes} minutes. Automatically stopped.',
    zh: '⚠️ 任务超时 — KivoStrell 已经 {minutes} 分钟没有响应，客户端已自动终止。',
  },

  logInitializing: { en: 'Initializing build environment...', zh: '初始化构建环境...' },
  logAnalyzing: { en: 'Analyzing user request...', zh: '分析用户需求...' },
  logReadingFiles: { en: 'Reading app files...', zh: '读取应用文件...' },
  logManifest: { en: 'Validating app manifest...', zh: '验证应用清单...' },
  logReadingPage: { en: 'Reading index.html...', zh: '读取 index.html...' },
  logScanning: { en: 'Security scan...', zh: '安全扫描...' },
  logStoring: { en: 'Writing to local storage...', zh: '写入本地存储...' },
  logWorking: { en: 'Still working...', zh: '仍在处理...' },
  logWaiting: { en: 'Waiting for the next step...', zh: '等待下一步...' },

  card: { en: 'Build progress', zh: '构建进度' },
  answerBelow: {
    en: 'Waiting for your answer in the input box below…',
    zh: '等待你在下方输入框回答…',
  },
  selectBelow: { en: 'Select below...', zh: '请在底部选择...' },
  pauseQuestion: { en: 'Confirm — start building?', zh: '需求确认 — 是否开始创建？' },
  pauseConfirm: { en: 'Yes, start building', zh: '是，开始创建' },
  pauseModify: { en: 'Modify requirements', zh: '修改需求' },
  pausePlaceholder: { en: 'Describe changes...', zh: '输入你想修改的内容...' },
  pauseCancel: { en: 'Cancel', zh: '取消' },
  streamingGenerating: { en: 'Generating “{name}”…', zh: '正在生成“{name}”…' },
  streamingGeneratingApp: { en: 'Generating the app…', zh: '正在生成应用…' },
});
