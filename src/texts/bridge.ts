import { defineTexts } from '../../contracts/texts/translator.ts';

export const bridgeTexts = defineTexts({
  engineUnconfigured: { en: 'Setup required', zh: '需要配置' },
  engineConfigure: { en: 'Configure KivoStrell', zh: '点击配置 KivoStrell' },
  engineConnecting: { en: 'Connecting', zh: '连接中' },
  engineStarting: { en: 'Starting engine', zh: '正在启动引擎' },
  engineOffline: { en: 'Offline', zh: '已断线' },
  engineCheck: { en: 'Open config or check connection', zh: '点击配置或检查连接' },
  engineWorking: { en: 'Working', zh: '任务中' },
  engineAsking: { en: 'Question', zh: '有问题待回答' },
  engineInProgress: { en: 'In progress', zh: '处理中' },
  engineOnline: { en: 'Online', zh: '在线' },
  modelBusy: {
    en: 'The model service is busy. Trying again in {seconds} s',
    zh: '模型服务繁忙，{seconds} 秒后重试',
  },
  modelUnreachable: {
    en: 'The model cannot be reached. Trying again in {seconds} s',
    zh: '无法连接模型服务，{seconds} 秒后重试',
  },
  modelSilent: {
    en: 'The model has gone quiet. Still waiting for it …',
    zh: '模型暂时没有响应，仍在等待…',
  },

  engineMissing: {
    en: '⚠️ The engine IPC is not available. Run the shell as the desktop application.',
    zh: '⚠️ 引擎 IPC 不可用，请在桌面应用中运行。',
  },
  messageQueued: {
    en: '⏳ A task is currently running. Your request has been queued.',
    zh: '⏳ 当前有任务正在执行，已加入队列，稍后自动处理。',
  },
  runStalled: {
    en: 'This AI response stalled, so I stopped it automatically. Your last message was received; you can ask again.',
    zh: '这轮 AI 响应太久没有进展，已自动停止。刚才的信息已经收到，你可以直接再问一次。',
  },
  stopped: { en: 'Stopped', zh: '已停止' },
  endedByMerge: {
    en: 'Stopped, because the app was merged. What was changed since the last answer is undone.',
    zh: '已停止：应用被合并了。上次回复之后的改动已撤销。',
  },
  endedByDiscard: {
    en: 'Stopped, because the changes to the app were discarded.',
    zh: '已停止：应用的改动被放弃了。',
  },
  endedByInstall: {
    en: 'Stopped, because another version of the app was installed. What was changed since the last answer is undone.',
    zh: '已停止：应用安装了另一个版本。上次回复之后的改动已撤销。',
  },
  endedByDelete: { en: 'Stopped, because the app was deleted.', zh: '已停止：应用被删除了。' },
  runInterrupted: { en: 'The task was interrupted. Continue?', zh: '任务中断了，要继续吗？' },
  floodHint: {
    en: 'Split long tasks, or start a new session with /new',
    zh: '建议拆分长任务或 /new 开启新会话',
  },
  continueRun: { en: 'Continue', zh: '继续' },
  cancel: { en: 'Cancel', zh: '取消' },
  discardRun: { en: 'Discard app changes', zh: '放弃应用改动' },
  startNew: { en: 'Start something new', zh: '开始新任务' },

  buildTimedOut: { en: '⏱ AI processing timed out', zh: '⏱ AI 处理超时' },
  buildFailed: { en: '❌ Build encountered an error', zh: '❌ 创建遇到问题' },
  retryBuild: { en: 'Retry', zh: '重试' },
  imagesDropped: {
    en: '⚠️ {count} attached image(s) could not be read and were not sent.',
    zh: '⚠️ {count} 张图片无法读取，未发送。',
  },
  noAppChanged: {
    en: '⚠️ This reply did not create or change any app. If you expected it to, please ask again.',
    zh: '⚠️ 本次回复没有创建或修改任何应用。如与预期不符，请再说一次。',
  },
  repairingApp: {
    en: 'The test found something. I am looking into it.',
    zh: '测试发现了一些情况，我正在查看。',
  },
  repairInterrupted: { en: 'The repair was interrupted.', zh: '修复中断了。' },
  appUnreadable: { en: "The app's files could not be read.", zh: '无法读取应用文件。' },
  appRejected: { en: '“{name}” does not work yet', zh: '“{name}” 还无法正常运行' },
  appRejectedHint: {
    en: 'Write a message to try again.',
    zh: '发送消息即可再试一次。',
  },
  repairLeftOut: {
    en: "⚠️ Your edits are saved. Runtime errors remain — reply if you'd like me to fix them, otherwise your changes are preserved.",
    zh: '⚠️ 你的修改已保存。检测到应用还有运行时错误，如需一起修复请回复我，否则保留你的改动。',
  },

  commandQuestion: { en: '⚠️ KivoAgent wants to run a command', zh: '⚠️ KivoAgent 想运行命令' },
  allowSession: { en: 'Allow This Session', zh: '允许本次会话' },
  allowOnce: { en: 'Allow Once', zh: '允许一次' },
  deny: { en: 'Deny', zh: '拒绝' },
  decisionCancelled: { en: 'Cancelled', zh: '已取消' },
});
