import { pair } from './pair.ts';

export const bridgeTexts = pair({
  en: {
    engineUnconfigured: 'Setup required',
    engineConfigure: 'Configure KivoStrell',
    engineConnecting: 'Connecting',
    engineStarting: 'Starting engine',
    engineOffline: 'Offline',
    engineCheck: 'Open config or check connection',
    engineWorking: 'Working',
    engineInProgress: 'In progress',
    engineOnline: 'Online',
    modelBusy: 'The model service is busy. Trying again in %s s',
    modelUnreachable: 'The model cannot be reached. Trying again in %s s',
    modelSilent: 'The model has gone quiet. Still waiting for it …',

    engineMissing: '⚠️ The engine IPC is not available. Run the shell as the desktop application.',
    messageQueued: '⏳ A task is currently running. Your request has been queued.',
    runStalled:
      'This AI response stalled, so I stopped it automatically. Your last message was received; you can ask again.',
    runInterrupted: 'The task was interrupted. Continue?',
    continueRun: 'Continue',
    restartRun: 'Start over',

    buildTimedOut: '⏱ AI processing timed out',
    buildFailed: '❌ Build encountered an error',
    retryBuild: 'Retry',
    creationCancelled: 'Creation cancelled',
    repairLeftOut:
      "⚠️ Your edits are saved. Runtime errors remain — reply if you'd like me to fix them, otherwise your changes are preserved.",

    commandQuestion: '⚠️ KivoAgent wants to run a command',
    allowSession: 'Allow This Session',
    allowOnce: 'Allow Once',
    deny: 'Deny',
    decisionCancelled: 'Cancelled',
  },
  zh: {
    engineUnconfigured: '需要配置',
    engineConfigure: '点击配置 KivoStrell',
    engineConnecting: '连接中',
    engineStarting: '正在启动引擎',
    engineOffline: '已断线',
    engineCheck: '点击配置或检查连接',
    engineWorking: '任务中',
    engineInProgress: '处理中',
    engineOnline: '在线',
    modelBusy: '模型服务繁忙，%s 秒后重试',
    modelUnreachable: '无法连接模型服务，%s 秒后重试',
    modelSilent: '模型暂时没有响应，仍在等待…',

    engineMissing: '⚠️ 引擎 IPC 不可用，请在桌面应用中运行。',
    messageQueued: '⏳ 当前有任务正在执行，已加入队列，稍后自动处理。',
    runStalled: '这轮 AI 响应太久没有进展，已自动停止。刚才的信息已经收到，你可以直接再问一次。',
    runInterrupted: '任务中断了，要继续吗？',
    continueRun: '继续',
    restartRun: '重新开始',

    buildTimedOut: '⏱ AI 处理超时',
    buildFailed: '❌ 创建遇到问题',
    retryBuild: '重试',
    creationCancelled: '创建已取消',
    repairLeftOut:
      '⚠️ 你的修改已保存。检测到应用还有运行时错误，如需一起修复请回复我，否则保留你的改动。',

    commandQuestion: '⚠️ KivoAgent 想运行命令',
    allowSession: '允许本次会话',
    allowOnce: '允许一次',
    deny: '拒绝',
    decisionCancelled: '已取消',
  },
});
