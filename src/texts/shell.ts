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
  fileSetAside: {
    en: 'The file {name} was damaged, so KivoStrell continues without what it held. A copy is kept at {copy}',
    zh: '文件 {name} 已损坏，KivoStrell 将不再使用其中的内容。副本保存在 {copy}',
  },
  permissionsDenied: {
    en: 'Your apps have no permissions for now, because the file that stores them cannot be read. If it is damaged, change any permission of an app to start a new one, then check what each app may do. The file is still at {path}',
    zh: '保存应用权限的文件无法读取，所有应用暂时没有任何权限。如果文件已损坏，修改任一应用的权限即可新建该文件，之后请检查各应用的权限。原文件仍在 {path}',
  },
  acknowledge: { en: 'Got it', zh: '知道了' },
  makeRoom: { en: 'Make room', zh: '腾出空间' },
});
