import { defineTexts } from '../../../contracts/texts/translator.ts';

export const cardTexts = defineTexts({
  brand: 'KivoStrell',
  unknown: { en: '[Unknown card type: {type}]', zh: '[未知卡片类型: {type}]' },
  failed: {
    en: '[The card could not be shown: {type} - {message}]',
    zh: '[卡片渲染失败: {type} - {message}]',
  },
  cancel: { en: 'Cancel', zh: '取消' },

  statusWorking: { en: 'Working on it', zh: '全力推进中' },
  statusHeadsUp: { en: 'Heads-up', zh: '等你一下' },
  statusAsk: { en: 'Your choice', zh: '你现在可以选' },
  statusDone: { en: 'Ready', zh: '已经好了' },
  statusFinalizing: { en: 'Refreshing', zh: '正在刷新' },
  statusFallback: { en: 'Trying a safer way', zh: '我在换个稳的方式' },

  progress: { en: 'Progress', zh: '进度' },
  stepRequirement: { en: 'Request', zh: '理解需求' },
  stepDesign: { en: 'Design', zh: '应用设计' },
  stepBuild: { en: 'Code', zh: '代码实现' },
  stepTest: { en: 'Self-test', zh: '自测' },
  stepInstall: { en: 'Install', zh: '应用安装' },
  activeStep: { en: '{label}…', zh: '{label}中' },
  recentActions: { en: 'Just done', zh: '刚做了这些' },
  gatesPassed: { en: '{passed} / {total} checks passed', zh: '{passed} / {total} 验证已通过' },
  installing: { en: 'Putting the app on the desktop', zh: '正在把应用放到桌面' },
  installingSummary: {
    en: 'The pages and features are in place and are going into the preview on the right.',
    zh: '页面和功能已经就位，正在放到右边预览。',
  },
  installed: { en: 'The app is installed', zh: '应用已经装好' },
  installedSummary: {
    en: 'You can try it on the right while I finish up.',
    zh: '右边可以打开试用了，我再做最后收尾。',
  },
  checking: { en: 'Checking the app', zh: '正在检查应用体验' },
  checkingSummary: {
    en: 'I am trying it out to see what does not work yet.',
    zh: '我在跑一遍，看看哪儿还不顺。',
  },
  checked: { en: 'The page passed its checks', zh: '页面已经通过检查' },
  checkedSummary: {
    en: 'The main actions work. The app is about to appear on the right.',
    zh: '主要操作已经过了一遍，正在准备放到右边。',
  },
  writing: { en: 'Writing the page', zh: '正在写应用页面' },
  writingSummary: {
    en: 'The layout and interactions are taking shape. Send any additions as you think of them.',
    zh: '页面结构和交互正在落地，你想到补充可以直接发来。',
  },

  pageFile: { en: 'Page', zh: '页面' },
  manifestFile: { en: 'App details', zh: '应用信息' },
  iconFile: { en: 'Icon', zh: '图标' },

  kickoffTitle: { en: 'Here is what I understood', zh: '我理解成这样' },
  kickoffQuestion: { en: 'One thing to confirm first', zh: '想先确认一下' },
  progressNotice: { en: 'I will carry on.', zh: '我继续往下做。' },
  wireframeTitle: {
    en: 'Outline · the app is being built on the right',
    zh: '骨架预览 · 右边正在生成',
  },
  wireframeNote: { en: 'Just a preview; no reply needed', zh: '这是预览，不用回' },
  friendlyError: {
    en: 'I hit a small problem. I will fix it and carry on.',
    zh: '有个小地方卡了一下，我修完继续。',
  },
  stuck: {
    en: 'The creation seems to be stuck. Please try again.',
    zh: '应用创建似乎卡住了，请重试',
  },
  retry: { en: 'Try again', zh: '重试' },
  headsUpTitle: {
    en: 'I will carry on, and may ask you to decide something later',
    zh: '我先往前做，等下可能要你定一下',
  },
  headsUpQuestion: { en: 'I may ask', zh: '可能会问你' },
  headsUpNote: { en: 'You can also tell me your preference now', zh: '你现在也可以先告诉我偏好' },
  fallbackTitle: { en: 'Switching to a safer approach', zh: '我换个更稳的方式继续做' },
  fallbackLead: { en: 'That approach ran into trouble, but ', zh: '这条路卡了一下，' },
  fallbackKept: { en: 'everything that you confirmed is kept', zh: '你刚才确认过的内容我都保留着' },
  contextLead: { en: 'You selected', zh: '你选中了' },

  planTitle: { en: 'Plan', zh: '执行方案' },
  planSteps: { en: 'Steps', zh: '计划步骤' },
  planCapabilities: { en: 'Capabilities', zh: '能力计划' },
  planApprove: { en: 'Approve', zh: '批准执行' },
  planRevise: { en: 'Suggest changes', zh: '提意见修改' },
  planRegenerate: { en: 'Regenerate', zh: '重新生成' },
  planFeedback: { en: 'Describe how the plan should change', zh: '写下你希望方案怎么改' },
  planSubmit: { en: 'Send suggestions', zh: '提交修改意见' },
  planCollapse: { en: 'Collapse', zh: '收起' },

  askRecommended: { en: 'Recommended', zh: '建议' },
  askLeaveToAgent: { en: 'Let the AI decide', zh: '交给 AI' },
  askCountdown: {
    en: 'Without an answer in {seconds} s, I will go on with the best option.',
    zh: '{seconds} 秒无选择或输入，我会按最合适的方案继续。',
  },

  credentialTitle: { en: 'Please sign in to {provider}', zh: '需要你登一下 {provider}' },
  credentialService: { en: 'the service', zh: '服务' },
  credentialSubtitle: { en: 'I will carry on once you have signed in', zh: '登完我会自己接着做' },
  credentialScope: { en: 'Permissions that I will use', zh: '我会用这些权限' },
  credentialOpen: { en: 'Open the sign-in page', zh: '打开登录页' },
  credentialLater: { en: 'Later', zh: '稍后再说' },

  doneName: { en: 'New App', zh: '新应用' },
  doneTitle: { en: 'The change is done', zh: '已经改好了' },
  doneTip: {
    en: 'The app may take a moment to refresh. If something is off, tell me and I will change it.',
    zh: '应用刷新可能需要等一会儿，不对就直接跟我说，我再改',
  },
  doneWaitingSubtitle: {
    en: 'Almost ready… waiting for the final check',
    zh: '应用基本就绪…等待最终验证',
  },
  doneWaitingTitle: {
    en: 'The files are changed. Installing and refreshing the app',
    zh: '文件已修改，正在交付并刷新应用',
  },
  doneWaitingTip: {
    en: 'The preview refreshes by itself once the install has finished.',
    zh: '右侧预览会在安装完成后自动刷新，请再等一会儿。',
  },
  doneFeatures: { en: 'What I built', zh: '这次我先做了' },
  feedbackUgly: { en: 'Looks bad', zh: '不好看' },
  feedbackMessy: { en: 'Messy layout', zh: '页面混乱' },
  feedbackBroken: { en: 'Does not work', zh: '无法使用' },
  sendFeedback: { en: 'Send feedback: {text}', zh: '发送反馈：{text}' },

  resumeTitle: { en: 'Welcome back', zh: '你回来啦' },
  resumeStoppedAt: { en: 'Stopped at: ', zh: '刚才停在：' },
  resumePreserved: { en: 'Kept', zh: '已保留' },
  resumeNeedsAction: { en: 'Your turn: {action}', zh: '现在需要你：{action}' },
  resumeNoAction: {
    en: 'There is nothing for you to do; I will carry on.',
    zh: '现在不用你做事，我会继续。',
  },

  pendingTitle: { en: 'Waiting ({count})', zh: '待处理 ({count})' },
  pendingHint: { en: 'Taken in turn after the current step', zh: '做完当前会一条条处理' },
  pendingAppend: { en: 'Addition', zh: '追加' },
  pendingCorrect: { en: 'Correction', zh: '纠正' },
  pendingUrgent: { en: 'Urgent', zh: '紧急' },
  pendingCredential: { en: 'Sign-in', zh: '凭证' },
  pendingInsert: { en: 'Move up', zh: '插队' },
  pendingEdit: { en: 'Edit', zh: '改' },
  pendingDelete: { en: 'Delete', zh: '删除' },
  pendingEditLabel: { en: 'Edit the waiting request', zh: '修改待处理内容' },
  pendingSave: { en: 'Save', zh: '保存' },
});
