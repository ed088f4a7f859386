// The titles of an agent's tool calls.
import { createTranslator, defineTexts, type Locale } from '../texts/translator.ts';

const tool = defineTexts({
  other: { en: 'Working on the app', zh: '继续处理应用' },
  worker: { en: 'Working', zh: '处理' },
  plan: { en: 'Planning the steps', zh: '规划创建步骤' },
  findFiles: { en: 'Finding files', zh: '查找项目文件' },
  findText: { en: 'Searching the files', zh: '查找项目内容' },
  fetch: { en: 'Reading a reference', zh: '查看参考资料' },
  searchWeb: { en: 'Searching for references', zh: '查找参考资料' },
  skill: { en: 'Using the skill {name}', zh: '调用技能 {name}' },

  reading: { en: 'Reading {path}', zh: '正在读取 {path}' },
  readingUnnamed: { en: 'Reading a file', zh: '正在读取应用文件' },
  read: { en: 'Read {path}', zh: '已读取 {path}' },
  readUnnamed: { en: 'Read a file', zh: '已读取应用文件' },
  creating: { en: 'Creating {path}', zh: '正在创建 {path}' },
  creatingUnnamed: { en: 'Writing a file', zh: '正在编写应用文件' },
  created: { en: 'Created {path}', zh: '已创建 {path}' },
  createdUnnamed: { en: 'Created a file', zh: '已创建' },
  editing: { en: 'Editing {path}', zh: '正在编辑 {path}' },
  editingUnnamed: { en: 'Editing a file', zh: '正在编辑应用文件' },
  edited: { en: 'Edited {path}', zh: '已编辑 {path}' },
  editedUnnamed: { en: 'Edited a file', zh: '已编辑文件' },

  subtask: { en: 'Subtask', zh: '子任务' },
  research: { en: 'Research', zh: '调研' },
  coding: { en: 'Coding', zh: '编码' },
  verify: { en: 'Verification', zh: '验证' },
  review: { en: 'Code review', zh: '代码审查' },
  browser: { en: 'Browser check', zh: '浏览器验证' },

  prepare: { en: 'Preparing the workspace', zh: '准备应用工作区' },
  deliver: { en: 'Installing and testing the app', zh: '安装并自测应用' },
  scaffold: { en: 'Preparing the page', zh: '准备应用页面' },
  validate: { en: 'Checking that the app opens', zh: '确认应用能正常打开' },
  install: { en: 'Putting the app in the preview', zh: '放到右侧预览' },
  fetchPackages: { en: 'Getting what the app needs', zh: '准备应用所需内容' },
  build: { en: 'Building the app', zh: '让应用准备好预览' },
  serve: { en: 'Opening the preview', zh: '打开预览' },
  moveFiles: { en: "Tidying the app's files", zh: '整理应用内容' },
});

export const createToolTranslator = (locale: Locale) => createTranslator({ tool }, () => locale);
export type ToolTranslator = ReturnType<typeof createToolTranslator>;
