import { defineTexts } from '../../contracts/texts/translator.ts';

export const welcomeTexts = defineTexts({
  title: { en: 'Welcome to KivoStrell', zh: '欢迎使用 KivoStrell' },
  introduction: {
    en: 'You can open and use existing apps right away. Configure an AI model when you want to create or edit apps.',
    zh: '你可以直接打开和使用左侧已有应用。需要创建或修改应用时，再配置 AI 模型即可。',
  },
  introductionConfigured: {
    en: 'Open your apps on the left, or say here what you want to do or build.',
    zh: '你可以打开左侧已有应用，也可以在这里告诉我想做什么、想创建什么应用。',
  },
  readyTitle: { en: 'Ready Now', zh: '可直接使用' },
  readyExamples: {
    en: 'Browse apps · Open local tools · Import .kivo apps',
    zh: '浏览左侧应用 · 打开本地工具 · 导入 .kivo 应用',
  },
  chatTitle: {
    en: 'Chat with KivoStrell to get things done',
    zh: '直接对话让 KivoStrell 帮你做事',
  },
  chatExamples: {
    en: 'Summarize PDF/Word/Excel · Draft reports · Write proposals · Browse and digest webpages · Analyze spreadsheets · Translate and polish text · Schedule tasks',
    zh: '读 PDF/Word/Excel 提要点 · 写报告 · 起草方案 · 浏览网页做总结 · 表格数据分析 · 翻译润色文案 · 安排定时任务',
  },
  buildTitle: { en: 'Let KivoStrell build your app', zh: '让 KivoStrell 帮你做应用' },
  buildExamples: {
    en: 'Create with one prompt · Edit UI and features · Iterate through chat',
    zh: '一句话创建应用 · 修改界面和功能 · 对话式迭代',
  },
  configure: { en: 'Configure AI Model', zh: '配置 AI 模型' },
});
