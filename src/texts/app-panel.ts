import { defineTexts } from '../../contracts/texts/translator.ts';

export const appPanelTexts = defineTexts({
  toolbar: { en: 'App actions', zh: '应用操作' },
  edit: { en: 'Edit App', zh: '修改应用' },
  collapseEditor: { en: 'Collapse editor', zh: '收起修改' },
  showEditor: { en: 'Show editor', zh: '展开编辑' },
  unread: { en: 'Unread messages', zh: '有未读消息' },
  pickElement: { en: 'Pick an element to change', zh: '选择要修改的元素' },
  permissions: { en: 'Permissions', zh: '权限' },
  about: { en: 'About this app', zh: '关于此应用' },
  details: { en: 'Show details', zh: '查看详情' },
  closeApp: { en: 'Close app', zh: '关闭应用' },
  updating: { en: 'Updating…', zh: '正在更新…' },
  updatingPercent: { en: 'Updating… {percent}%', zh: '正在更新… {percent}%' },
  loading: { en: 'Loading', zh: '加载中' },
  noWorkspaceLoaded: { en: 'No workspace loaded', zh: '尚未加载工作区' },
  creationHint: {
    en: 'Describe your idea, AI builds it instantly\nStart in the chat on the left ',
    zh: '描述你的想法，AI 即刻生成应用\n在左侧对话框开始 ',
  },

  // The chat's card says more: it also covers failed creations, and holds the plan to confirm.
  error: { en: 'Something went wrong', zh: '遇到问题' },
  paused: { en: 'AI wants to confirm the plan', zh: 'AI 想先确认方案' },

  corrupted: { en: '“{name}” is corrupted', zh: '“{name}”已损坏' },
  corruptedAdvice: {
    en: 'Import the app again to repair it, or delete it.',
    zh: '可以重新导入应用来修复，也可以将其删除。',
  },
  restoreAdvice: {
    en: 'Restore its stable version, which discards unmerged edits, or import the app again.',
    zh: '可以恢复稳定版本（未合并的修改将被丢弃），也可以重新导入应用。',
  },
  restoreStable: { en: 'Restore stable version', zh: '恢复稳定版本' },
  checkAgain: { en: 'Check again', zh: '重新检查' },
  stillCorrupted: { en: 'The app is still corrupted.', zh: '应用仍处于损坏状态。' },
  deleteApp: { en: 'Delete app', zh: '删除应用' },

  notifications: { en: 'Notifications', zh: '通知' },
  noNotifications: { en: 'No notifications', zh: '暂无通知' },
  markAllRead: { en: 'Mark all as read', zh: '全部标为已读' },
  clearAll: { en: 'Clear', zh: '清空' },
});

/** What the agent is doing to an app, by build phase. */
export const buildPhaseTexts = defineTexts({
  exploring: { en: 'Understanding your request...', zh: '正在理解你的需求...' },
  exploringUpdate: { en: 'Understanding your changes...', zh: '正在理解你的修改需求...' },
  planning: { en: 'Designing the plan...', zh: '正在设计方案...' },
  coding: { en: 'Writing app code...', zh: '正在编写应用代码...' },
  codingUpdate: { en: 'Updating app code...', zh: '正在修改应用代码...' },
  validating: { en: 'Validating code...', zh: '正在检查代码规范...' },
  fixing: { en: 'Fixing issues...', zh: '正在修复问题...' },
  verifying: { en: 'Testing the app...', zh: '正在自动测试应用...' },
  paused: { en: 'AI wants to confirm the plan', zh: 'AI 想先确认方案，请查看' },
  awaiting_input: { en: 'Waiting for your reply…', zh: '等待你回复问题…' },
  packaging: { en: 'Packaging your app...', zh: '正在打包你的应用...' },
  installing: { en: 'Almost done, installing...', zh: '即将完成，正在安装...' },
  error: { en: 'Something went wrong', zh: '创建遇到问题' },
});

export const appSurfaceTexts = defineTexts({
  load: { en: 'Opening the app...', zh: '正在打开应用...' },
  reload: { en: 'Reloading the app...', zh: '正在重新加载应用...' },
  'content-updated': { en: 'Loading the new version...', zh: '正在加载新版本...' },
  'switch-main': { en: 'Switching to Main...', zh: '正在切换到主应用...' },
  'switch-branch': { en: 'Switching to Branch...', zh: '正在切换到分支应用...' },
  'switch-mode': { en: 'Switching...', zh: '正在切换...' },
  'auto-recover': { en: 'The app stopped. Restoring it...', zh: '应用已中断，正在恢复...' },
  waiting: { en: 'Waiting for the app to appear...', zh: '正在等待应用完成渲染...' },
  error: {
    en: 'The app has not finished rendering. Please try again.',
    zh: '应用暂时没有完成渲染，请重试。',
  },
  retry: { en: 'Retry', zh: '重试' },
  crashed: { en: 'App render issue: {reason}', zh: '应用渲染异常：{reason}' },
  reloadApp: { en: 'Reload App', zh: '重新加载应用' },
  missingLibraries: {
    en: 'Parts of this app may not work, because it needs files from the internet that could not be downloaded: {names}',
    zh: '此应用需要的网络文件未能下载，部分功能可能无法使用：{names}',
  },
  inAppWindow: { en: 'This app is open in its own window', zh: '此应用已在独立窗口中打开' },
  bringBack: { en: 'Close its tab and show it here', zh: '关闭独立窗口标签并恢复' },
});

export const detailPanelTexts = defineTexts({
  details: { en: 'Details', zh: '详情' },
  selectKivoForDetails: {
    en: 'Select an agent to see its details',
    zh: '选择一个智能体以查看详情',
  },
  detailStatus: { en: 'Status', zh: '状态' },
  detailPinned: { en: 'Pinned', zh: '已固定' },
  detailSource: { en: 'Source', zh: '来源' },
  yes: { en: 'Yes', zh: '是' },
  no: { en: 'No', zh: '否' },
});
