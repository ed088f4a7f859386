import { pair } from './pair.ts';

export const shellTexts = pair({
  en: {
    chat: 'Chat',
    settings: 'Settings',
    close: 'Close',
    theme: 'Theme',
    darkTheme: 'Dark',
    lightTheme: 'Light',
    language: 'Language',
    messageInput: 'Ask for an app, or anything else',
    send: 'Send',
    stop: 'Stop',
    paneBroken: 'This page ran into a problem',
    tryAgain: 'Try again',
    storageFull:
      'There is no room left to save your chats. Nothing is lost yet: make room by keeping only the newest messages of each chat.',
    makeRoom: 'Make room',
  },
  zh: {
    chat: '聊天',
    settings: '设置',
    close: '关闭',
    theme: '主题',
    darkTheme: '深色',
    lightTheme: '浅色',
    language: '语言',
    messageInput: '想做什么应用？也可以问别的',
    send: '发送',
    stop: '停止',
    paneBroken: '此页面出了问题',
    tryAgain: '重试',
    storageFull: '聊天记录的存储空间已满。内容还没有丢失：只保留每个聊天的最新消息，即可腾出空间。',
    makeRoom: '腾出空间',
  },
});
