import { defineTexts } from '../../../contracts/texts/translator.ts';

export const chatTexts = defineTexts({
  newApp: { en: 'New App', zh: '新应用' },
  clear: { en: 'Clear', zh: '清空' },
  clearTitle: { en: 'Clear the conversation', zh: '清空对话' },

  message: { en: 'Message', zh: '消息' },
  placeholder: { en: 'Tell me what you would like', zh: '想做点什么？一句话说给我听' },
  attach: { en: 'Attach images or files', zh: '附件（图片 / 文件）' },
  dropFiles: { en: 'Drop files to attach them', zh: '松开即可添加文件' },
  addFolder: { en: 'Add a folder', zh: '添加文件夹' },
  remove: { en: 'Remove {name}', zh: '移除 {name}' },
  send: { en: 'Send', zh: '发送' },
  queue: { en: 'Queue', zh: '排队' },
  stop: { en: 'Stop', zh: '停止' },
  runtimeMode: { en: 'Run mode', zh: '运行模式' },
  lookAtUploads: {
    en: 'Please look at the files and folders that I attached',
    zh: '请查看我上传的文件/文件夹',
  },
  cannotStage: {
    en: '{name} was not added: it is empty or larger than 2 GB.',
    zh: '没有添加 {name}：文件是空的，或超过了 2 GB。',
  },
  tooManyAttachments: {
    en: 'Only the first {max} attachments are passed on. Put the files into one folder and attach that instead.',
    zh: '只会带上前 {max} 个附件。可以把文件放进一个文件夹，再附上这个文件夹。',
  },
  uploadFailed: { en: '{name} could not be uploaded: {reason}', zh: '{name} 没能上传：{reason}' },

  selectedOne: { en: 'You selected {label}', zh: '你选中了 {label}' },
  selectedMany: {
    en: 'You selected {count} elements, including {label}',
    zh: '你选中了 {label} 等 {count} 个元素',
  },
  quotedElement: { en: '“{text}” {kind}', zh: '「{text}」{kind}' },
  button: { en: 'button', zh: '按钮' },
  thisElement: { en: 'this element', zh: '这个元素' },
  changeSelection: { en: 'Change the selected element', zh: '修改选中的元素' },

  replyThanks: {
    en: 'You are welcome. Just tell me what to change next.',
    zh: '不客气。我在这儿，想改哪里直接说。',
  },
  replyHelp: {
    en: 'I can create or change the app on the right. Describe the style, layout, wording or feature that you want.',
    zh: '我可以帮你创建或修改右侧应用。要改样式、布局、文案或功能，直接描述目标就行。',
  },
  replyGreeting: {
    en: 'Hello! To change this app, just tell me what should be different.',
    zh: '你好，我在。想改这个应用的话，直接说要改哪里。',
  },
  reason: { en: 'Reason: {reason}', zh: '原因：{reason}' },

  confirmTitle: { en: 'A quick check before I start', zh: '开始创建前确认一下' },
  confirmHint: {
    en: 'If something is off, add it in the box below. Otherwise I will get started.',
    zh: '如果有偏差，直接在下面聊天框补充；没有的话我就开始做。',
  },
  confirmWait: { en: 'Wait a moment', zh: '等我一下' },
  confirmCreate: { en: 'Create it', zh: '确认创建' },
  confirmSeconds: { en: '({seconds}s)', zh: '（{seconds}s）' },
  modelSilent: {
    en: 'The model has gone quiet. Still waiting for it …',
    zh: '模型暂时没有响应，仍在等待…',
  },
  modelWriting: { en: 'Writing {file} …', zh: '正在写 {file}…' },
  modelBusy: {
    en: 'The model service is busy. Trying again in {seconds} s',
    zh: '模型服务繁忙，{seconds} 秒后重试',
  },
  modelUnreachable: {
    en: 'The model cannot be reached. Trying again in {seconds} s',
    zh: '无法连接模型服务，{seconds} 秒后重试',
  },
  confirmWaiting: {
    en: 'Sure. Tell me whatever you want to add.',
    zh: '好的，你有什么要补充的尽管告诉我。',
  },
  confirmInterrupted: {
    en: 'The creation has not started yet. Send “continue” to start it.',
    zh: '创建还没有开始。发送“继续”就会开始。',
  },
  messageLost: {
    en: 'The app builder was closed before it got to this message. Send it again if you still want it: “{text}”',
    zh: '创建助手在处理这条消息之前就关闭了，还需要的话请再发一次：“{text}”',
  },
  understandingMissing: {
    en: 'The model has not summed up your request. It will still get it in full: {summary}',
    zh: '模型理解暂时没有返回。你的原始需求仍会完整交给创建模型：{summary}',
  },
  summary: { en: 'You asked for: {text}', zh: '你想创建 {text}' },
  summaryEmpty: {
    en: 'You want an app that is ready to use.',
    zh: '你想创建一个可直接使用的应用。',
  },

  inputAccepted: {
    en: '📥 Queued. It will be worked into the current run…',
    zh: '📥 已加入队列，等待并入当前创建…',
  },
  inputQueued: {
    en: 'The current request is still finishing. Your new message is next.',
    zh: '当前这条还在收尾，已把你的新消息排队，释放后继续处理。',
  },
  compacting: {
    en: 'Tidying up the context, then carrying on…',
    zh: '正在整理上下文继续处理…',
  },
  reconnecting: { en: 'Connection lost. Reconnecting…', zh: '连接断开了，正在重新连接…' },
  resumeFailed: {
    en: 'The earlier run could not be followed to its end. Send a message to carry on.',
    zh: '没能接上刚才的运行，想继续时再发一句就行。',
  },
  prepareTimedOut: {
    en: 'The desktop did not get the app ready for editing. Please try again.',
    zh: '桌面没能把应用准备好，请再试一次。',
  },
  directRunBusy: {
    en: 'The agent is still on your last message. Stop it, or wait until it has finished.',
    zh: 'CLI 当前这条还在跑，先停止或等它结束后再发。',
  },
  stopped: {
    en: 'Stopped. Send a message when you want to carry on.',
    zh: '已停止，想继续时再发一句就行。',
  },
  runFailed: {
    en: 'This task was not finished. Send a message if you want me to carry on.',
    zh: '这次任务没能完成，要我继续处理可以随时发信息给我',
  },
  failed: {
    en: 'Something went wrong and I could not continue. Please try again.',
    zh: '出了点问题，我这边没能继续。你可以再试一次。',
  },
  missingKey: {
    en: 'The current model has no API key. Save the key again in Settings, or switch to a model that is set up.',
    zh: '当前模型没有拿到 API Key。请在设置里重新保存密钥，或切到已配置的模型后重试。',
  },
  locked: {
    en: 'The previous request is still finishing, and I will continue after it. If that takes too long, press Stop and try again.',
    zh: '上一条还在收尾。我会等它释放后继续；如果等太久，可以点停止后重试。',
  },
  lockTimedOut: {
    en: 'The previous run has still not finished. Press Stop to end it, or send your message again later.',
    zh: '上一条创建还没释放锁，等待后仍没有完成。你可以点停止中断当前运行，或稍后再发。',
  },
  noProgress: {
    en: 'The last steps made no progress. Send your message again and I will continue from the files so far.',
    zh: '应用收尾反复没有推进。你可以再发一次，我会从现有工作区继续完成。',
  },
  serverLost: {
    en: 'The app builder was disconnected. The conversation is restored; send a message to carry on.',
    zh: '创建/编辑进程已断开，历史事件已恢复；请重新发送一句让我在同一会话尝试恢复。',
  },
  hostTimedOut: {
    en: 'The app was delivered, but its preview did not refresh in time. Reload it, or switch away and back.',
    zh: '预览刷新信号超时，但交付流程已完成；我先恢复输入，右侧应用可刷新或切换后查看。',
  },
  discarded: {
    en: 'The changes that were not merged have been discarded. The app is as it was before them, but its saved data stays as it is now.',
    zh: '没有合并的改动已经废弃，应用回到了改动之前的样子，但已保存的数据保持现状。',
  },
  activityNote: { en: 'Note', zh: '提示' },
  activityDone: { en: 'Done', zh: '已完成' },

  thisOption: { en: 'this option', zh: '这个选项' },
  noAnswer: { en: 'No answer for 60 seconds', zh: '60 秒未响应' },
  agentDecides: { en: 'Let the model decide', zh: '让模型自行决定' },
  pendingGone: {
    en: 'That request is no longer in the queue.',
    zh: '这条待处理内容已经不在队列里了。',
  },
  pendingAlreadyFirst: { en: 'That request is already first.', zh: '这条已经排在第一个了。' },
  pendingMovedUp: {
    en: 'Moved to the front. It comes after the current step.',
    zh: '已插到队首，做完当前这步就处理。',
  },

  requirementTitle: { en: 'Understanding your request', zh: '正在理解需求' },
  requirementSummary: {
    en: 'I am working out the pages and main features. Send any additions as you think of them.',
    zh: '我已经开始整理页面和主要功能，你想到补充可以直接发来。',
  },
  designTitle: { en: 'Planning the app', zh: '正在规划应用' },
  buildSummary: {
    en: 'The pages and features are being written. A self-test follows.',
    zh: '页面和功能正在写入应用，完成后会自动自测。',
  },
  autotestTitle: { en: 'Testing the app', zh: '正在自测应用' },
  installTitle: { en: 'Installing the app', zh: '正在安装应用' },
  installSummary: {
    en: 'The app is almost ready and is going into the preview on the right.',
    zh: '应用基本就绪，正在放到右边预览。',
  },
  openingTitle: { en: 'Opening the app', zh: '正在打开应用' },
  openingSummary: {
    en: 'The app has passed its checks. The preview is refreshing.',
    zh: '应用已经通过验证，正在刷新右边预览。',
  },
  stillWorking: { en: 'Still working on this step', zh: '这一步还在进行' },
  maybeStuck: {
    en: '{text} (It may be stuck. Do you want to stop it?)',
    zh: '{text}（可能卡住了，需要中止吗？）',
  },

  foldedKickoff: {
    en: 'I understand your idea and will carry on.',
    zh: '我已经理解你的想法，会继续往下做。',
  },
  foldedWorking: { en: 'Still working', zh: '我在继续处理' },
  foldedQuestion: {
    en: 'I may ask you to decide this later: {question}',
    zh: '等下可能要你定一下：{question}',
  },
  foldedHeadsUp: {
    en: 'I will carry on, and may ask you to decide something later.',
    zh: '我先继续往前做，等下可能要你定一下。',
  },
  foldedFallback: {
    en: 'I am switching to a safer approach. Everything that you confirmed is kept.',
    zh: '我换个更稳的方式继续做，你刚才确认过的内容都保留着。',
  },
  foldedResume: {
    en: 'Welcome back. There is nothing for you to do; I will carry on.',
    zh: '你回来啦，现在不用你做事，我会继续。',
  },
  foldedPending: {
    en: 'New requests: {count}. I will take them in turn after this step.',
    zh: '收到 {count} 条新想法，做完当前这步会一条条处理。',
  },
  foldedPendingEmpty: {
    en: 'Got your new request. It is in the queue.',
    zh: '收到你的新想法，我会排进去处理。',
  },
  foldedDone: { en: 'Done: {name}', zh: '已完成：{name}' },
  app: { en: 'App', zh: '应用' },
  thisApp: { en: 'this app', zh: '这个应用' },
});
