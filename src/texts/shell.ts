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
  },
});
