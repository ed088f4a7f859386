import { pair } from './pair.ts';

export const composerTexts = pair({
  en: {
    attachFiles: 'Attach files',
    removeItem: 'Remove “%s”',
    stopQuestion: 'Stop the agent?',
    stopDetail: 'What it has written stays. Messages that wait their turn are not sent.',
    keepGoing: 'Keep going',
    dropFiles: 'Drop files to attach them',
    answerStyle: 'Answers',
    plainAnswers: 'Answers in plain words',
    technicalAnswers: 'Answers with the technical side',
  },
  zh: {
    attachFiles: '添加附件',
    removeItem: '移除“%s”',
    stopQuestion: '要停止吗？',
    stopDetail: '已写出的内容会保留，排队中的消息不会再发送。',
    keepGoing: '继续执行',
    dropFiles: '松开即可添加文件',
    answerStyle: '回答方式',
    plainAnswers: '用通俗的话回答',
    technicalAnswers: '回答包含技术细节',
  },
});
