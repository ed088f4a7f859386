import { defineTexts } from '../../contracts/texts/translator.ts';

export const sidebarTexts = defineTexts({
  apps: { en: 'Apps', zh: '应用' },
  builtInApps: { en: 'Built-in', zh: '内置应用' },
  myApps: { en: 'My Apps', zh: '我的应用' },
  noApps: {
    en: 'Ask for an app in the chat, or import one.',
    zh: '在会话中描述你想要的应用，或导入一个。',
  },
  createApp: { en: 'Create App', zh: '创建应用' },
  createLocked: { en: 'An app is being created or changed', zh: '正在创建或修改应用' },
  importApp: { en: 'Import app', zh: '导入应用' },
  searchApps: { en: 'Search apps', zh: '搜索应用' },
  noAppFound: { en: 'No app matches.', zh: '没有匹配的应用。' },
  draftName: { en: 'New App', zh: '新应用' },

  appActions: { en: 'Actions for {name}', zh: '“{name}”的操作' },
  openInWindow: { en: 'Open in new window', zh: '在新窗口中打开' },
  restartsApp: { en: 'Restarts the app', zh: '会重启应用' },
  edit: { en: 'Edit', zh: '编辑' },
  closeApp: { en: 'Close app', zh: '关闭应用' },
  rename: { en: 'Rename', zh: '重命名' },
  appName: { en: 'App name', zh: '应用名称' },
  moveUp: { en: 'Move up', zh: '上移' },
  moveDown: { en: 'Move down', zh: '下移' },
  moveToGroup: { en: 'Move to', zh: '移动到' },
  exportApp: { en: 'Export', zh: '导出' },
  delete: { en: 'Delete', zh: '删除' },
  cancel: { en: 'Cancel', zh: '取消' },

  running: { en: 'Running', zh: '运行中' },
  building: { en: 'Being built', zh: '构建中' },
  draftBadge: { en: 'Draft', zh: '草稿' },
  newBadge: { en: 'New', zh: '新' },
  updateBadge: { en: 'Updated', zh: '已更新' },
  corruptedBadge: { en: 'Corrupted', zh: '已损坏' },
  pageMissing: { en: 'Its page is missing from the disk.', zh: '磁盘上缺少它的页面文件。' },
  manifestUnreadable: { en: 'Its manifest cannot be read.', zh: '无法读取它的清单文件。' },

  newGroup: { en: 'New group', zh: '新建分组' },
  groupName: { en: 'Group name', zh: '分组名称' },
  groupMenu: { en: 'Group menu', zh: '分组菜单' },
  deleteGroup: { en: 'Delete group', zh: '删除分组' },
  dragAppsHere: { en: 'Drag apps here', zh: '拖动应用到此分组' },

  deleteQuestion: { en: 'Delete “{name}”?', zh: '删除“{name}”？' },
  deleteDetail: {
    en: 'This cannot be undone. Export the app first if you may want it back. The data that it saved stays, for a later install.',
    zh: '此操作无法撤销。如果以后可能还需要它，请先导出。它保存的数据会保留，重新安装后仍可使用。',
  },
  deleteRelated: {
    en: '“{name}” comes from the same creation and is deleted with it.',
    zh: '“{name}”来自同一次创建，将一并删除。',
  },
  deleteFailed: {
    en: 'The files of “{name}” could not be deleted.',
    zh: '无法删除“{name}”的文件。',
  },

  appCreating: { en: 'Creating…', zh: '正在创建…' },
  appUpdating: { en: 'Updating…', zh: '正在更新…' },
  appStalled: { en: 'No progress', zh: '没有进展' },
  appConfirmingAction: { en: 'Waiting for your confirmation', zh: '等待你的确认' },
  appInstallFailed: { en: 'Installation failed', zh: '安装失败' },
  removePending: { en: 'Remove', zh: '移除' },
});
