import { defineTexts } from '../../contracts/texts/translator.ts';

/** Not in the catalog, so that they load with the screens that show them. */
export const layoutTexts = defineTexts({
  layout: { en: 'Layout', zh: '布局' },
  layoutDetail: { en: 'Midnight lasts until you quit', zh: '“午夜”仅在本次运行中有效' },
  default: { en: 'Default', zh: '默认' },
  planc: { en: 'Glass', zh: '玻璃' },
  midnight: { en: 'Midnight', zh: '午夜' },
  shadcn: { en: 'Flat', zh: '扁平' },
  brandName: 'KivoStrell',
  brandTagline: { en: 'Apps from a conversation', zh: '聊着天，做应用' },
  langLabel: { en: 'EN', zh: '中文' },
  switchLanguage: { en: '切换到中文', zh: 'Switch to English' },
  feedback: { en: 'Feedback', zh: '反馈BUG' },
  agents: 'Kivos',
  apps: 'Kivo Apps',
  online: { en: 'Online', zh: '在线' },
  offline: { en: 'Offline', zh: '离线' },
  working: { en: 'Working…', zh: '处理中…' },
  asking: { en: 'Has a question for you', zh: '有问题等你回答' },
  addApp: { en: '+ Add Kivo App', zh: '+ 添加 Kivo App' },
  createApp: { en: '✦ Create Kivo App', zh: '✦ 创建 Kivo App' },
  loadingApp: { en: 'Loading app...', zh: '正在加载应用...' },
  appCrashed: { en: 'The app stopped.', zh: '应用已中断。' },
  loadingLibraries: { en: 'Loading libraries…', zh: '正在加载依赖库…' },
});
