import { defineTexts } from '../../contracts/texts/translator.ts';

export const composerTexts = defineTexts({
  listSeparator: { en: ', ', zh: '、' },
  attachFiles: { en: 'Attach files', zh: '添加附件' },
  removeItem: { en: 'Remove “{name}”', zh: '移除“{name}”' },
  stopQuestion: { en: 'Stop the agent?', zh: '要停止吗？' },
  stopDetail: {
    en: 'The answer so far stays, but its changes to apps are undone until you have it go on. Messages that wait their turn are not sent.',
    zh: '已有的回复会保留，但对应用的改动会撤销，让它继续时再恢复；排队中的消息不会再发送。',
  },
  keepGoing: { en: 'Keep going', zh: '继续执行' },
  dropFiles: { en: 'Drop files to attach them', zh: '松开即可添加文件' },
  answerStyle: { en: 'Answers', zh: '回答方式' },
  plainAnswers: { en: 'Answers in plain words', zh: '用通俗的话回答' },
  technicalAnswers: { en: 'Answers with the technical side', zh: '回答包含技术细节' },
  createAppCommand: {
    en: 'Create an KivoApp; follow with the app description',
    zh: '创建 KivoApp，后面跟应用描述',
  },
  newSessionCommand: {
    en: 'Start a new session (optional title)',
    zh: '开始新会话（可带可选标题）',
  },
  sessionCreated: { en: 'New session: {sessionId}', zh: '已新建会话：{sessionId}' },
  sessionFailed: { en: 'The new session could not be created.', zh: '新建会话失败。' },
});
