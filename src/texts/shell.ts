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
  enterQuestion: {
    en: 'To answer with the keyboard, press F6.',
    zh: '按 F6 键即可用键盘回答。',
  },
  paneBroken: { en: 'This page ran into a problem', zh: '此页面出了问题' },
  tryAgain: { en: 'Try again', zh: '重试' },
  fileSetAside: {
    en: 'The file {name} was damaged. KivoStrell continues with what it could recover. If you have a backup, quit and restore the file to the same folder. A copy is kept at {copy}',
    zh: '文件 {name} 已损坏，KivoStrell 将使用能够恢复的内容继续运行。如有备份，请退出后将该文件还原到同一文件夹。副本保存在 {copy}',
  },
  fileMissing: {
    en: 'The file {name} was deleted or emptied. KivoStrell continues with what it could recover. If you have a backup, quit and restore it to {path}',
    zh: '文件 {name} 已被删除或清空，KivoStrell 将使用能够恢复的内容继续运行。如有备份，请退出后将其还原到 {path}',
  },
  secretsMissing: {
    en: 'Your saved keys and logins are gone, because their folder was deleted, or not copied from your other computer. If you still have it, quit and copy it over {path}. Otherwise, enter them again.',
    zh: '保存密钥和登录信息的文件夹已被删除，或没有从另一台电脑复制过来。如果仍有该文件夹，请退出后用它覆盖 {path}；否则请重新输入。',
  },
  permissionsMissing: {
    en: 'The permissions that you had switched off for your apps are on again, because the file that stored them is gone. Check what each app may do, or quit and restore a backup to {path}',
    zh: '保存应用权限的文件已丢失，你之前关闭的权限已重新开启。请检查各应用的权限，或退出后将备份还原到 {path}',
  },
  diskFull: {
    en: 'The disk is full, so new messages and the data of your apps may not be saved. Make room on the disk that holds {path}, then restart KivoStrell.',
    zh: '磁盘已满，新消息和应用数据可能无法保存。请在 {path} 所在的磁盘上腾出空间，然后重新启动 KivoStrell。',
  },
  fileReadOnly: {
    en: 'KivoStrell may not write to {path}, so new messages and settings are not saved. Quit, give yourself the right to write there, and start again.',
    zh: 'KivoStrell 无权写入 {path}，因此新消息和设置不会保存。请退出，为自己添加该文件的写入权限，然后重新启动。',
  },
  webStorageLost: {
    en: 'The storage of the built-in browser was damaged or deleted. Some data of your apps may be lost, and you may have to sign in to web sites again. If you have a backup, quit and restore the folder {path}',
    zh: '内置浏览器的存储已损坏或被删除。应用的部分数据可能已丢失，网站可能需要重新登录。如有备份，请退出后还原文件夹 {path}',
  },
  secretDamaged: {
    en: 'A saved key or login cannot be read. Enter it again, or delete its file if you no longer need it: {path}',
    zh: '有一项已保存的密钥或登录信息无法读取。请重新输入；如果不再需要，可删除其文件：{path}',
  },
  secretKeyDamaged: {
    en: 'No key or login can be read or saved, because the file that encrypts them is damaged. Restore it from a backup, or delete it and enter your keys again: {path}',
    zh: '用于加密的文件已损坏，所有密钥和登录信息都无法读取或保存。请从备份还原该文件，或删除它后重新输入密钥：{path}',
  },
  permissionsDenied: {
    en: 'Your apps have no permissions for now, because the file that stores them cannot be read. If it is damaged, change any permission of an app to start a new one, then check what each app may do. The file is still at {path}',
    zh: '保存应用权限的文件无法读取，所有应用暂时没有任何权限。如果文件已损坏，修改任一应用的权限即可新建该文件，之后请检查各应用的权限。原文件仍在 {path}',
  },
  acknowledge: { en: 'Got it', zh: '知道了' },
});
