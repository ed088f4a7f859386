const en = {
  ok: 'OK',
  cancel: 'Cancel',
  /** `%` is replaced by a site's address or an app's name. */
  pageSays: '% says',
  blockDialogs: 'Don’t let this page show more dialogs',
  close: 'Close',
  open: 'Open',
  save: 'Save',
  replace: 'Replace',
  /** `%` is replaced by the file name. */
  askToReplace: '“%” already exists. Replace it?',
  openFile: 'Open File',
  openFiles: 'Open Files',
  chooseFolder: 'Choose a Folder',
  saveFile: 'Save File',
  parentFolder: 'Parent folder',
  folder: 'Folder',
  fileName: 'File name',
  fileType: 'File type',
  allFiles: 'All Files',
  allowedFiles: 'Allowed Files',
  emptyFolder: 'Nothing here to choose from.',
  missingFolder: 'There is no such folder.',
  deniedFolder: 'You may not read this folder.',
  home: 'Home',
  desktop: 'Desktop',
  documents: 'Documents',
  downloads: 'Downloads',
  pictures: 'Pictures',
  computer: 'Computer',
};

/** The texts of the runtime's own dialogs. */
export type Texts = typeof en;

const zh: Texts = {
  ok: '确定',
  cancel: '取消',
  pageSays: '%显示',
  blockDialogs: '不再允许此页面显示对话框',
  close: '关闭',
  open: '打开',
  save: '保存',
  replace: '替换',
  askToReplace: '“%”已存在。要替换它吗？',
  openFile: '打开文件',
  openFiles: '打开文件',
  chooseFolder: '选择文件夹',
  saveFile: '保存文件',
  parentFolder: '上一级文件夹',
  folder: '文件夹',
  fileName: '文件名',
  fileType: '文件类型',
  allFiles: '所有文件',
  allowedFiles: '支持的文件',
  emptyFolder: '这里没有可选择的内容。',
  missingFolder: '没有这个文件夹。',
  deniedFolder: '你没有权限读取此文件夹。',
  home: '主目录',
  desktop: '桌面',
  documents: '文档',
  downloads: '下载',
  pictures: '图片',
  computer: '计算机',
};

/** Takes the value of a page's `lang` attribute. */
export const textsFor = (language: string): Texts => (/^zh\b/i.test(language) ? zh : en);
