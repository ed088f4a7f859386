import { defineTexts } from '../../contracts/texts/translator.ts';

export const shellTexts = defineTexts({
  chat: { en: 'KivoAgent Chat', zh: 'KivoAgent 会话' },
  settings: { en: 'Settings', zh: '设置' },
  close: { en: 'Close', zh: '关闭' },
  theme: { en: 'Theme', zh: '主题' },
  darkTheme: { en: 'Dark', zh: '深色' },
  lightTheme: { en: 'Light', zh: '浅色' },
  language: { en: 'Language', zh: '语言' },
  messageInput: { en: 'Ask for an app, or anything else', zh: '想做什么应用？也可以问别的' },
  send: { en: 'Send', zh: '发送' },
  stop: { en: 'Stop', zh: '停止' },
  paneBroken: { en: 'This page ran into a problem', zh: '此页面出了问题' },
  tryAgain: { en: 'Try again', zh: '重试' },
  storageFull: {
    en: 'There is no room left to save your chats. Nothing is lost yet: make room by keeping only the newest messages of each chat.',
    zh: '聊天记录的存储空间已满。内容还没有丢失：只保留每个聊天的最新消息，即可腾出空间。',
  },
  makeRoom: { en: 'Make room', zh: '腾出空间' },
});
