import { defineTexts } from '../../contracts/texts/translator.ts';

export const sessionTexts = defineTexts({
  sessions: { en: 'Conversations', zh: '会话' },
  newSession: { en: 'New conversation', zh: '新建会话' },
  untitledSession: { en: 'New conversation', zh: '新会话' },
  newSessionFailed: {
    en: 'No new conversation could be started. Is a model connected?',
    zh: '无法新建会话。模型连接好了吗？',
  },
  sessionActions: { en: 'Actions for “{title}”', zh: '“{title}”的操作' },
  sessionTitle: { en: 'Title', zh: '标题' },
  renameSession: { en: 'Rename', zh: '重命名' },
  archiveSession: { en: 'Archive', zh: '归档' },
  deleteSession: { en: 'Delete', zh: '删除' },
  deleteSessionQuestion: { en: 'Delete “{title}”?', zh: '删除“{title}”？' },
  deleteSessionDetail: {
    en: 'The whole conversation is deleted for good.',
    zh: '整个会话将被永久删除。',
  },
  archivedSessions: { en: 'Archived', zh: '已归档' },
  unreadable: {
    en: 'This conversation could not be read: {reason}',
    zh: '无法读取此会话：{reason}',
  },
  waitsForAnswer: { en: 'The agent is waiting for your answer', zh: '智能体正在等待你的回答' },
  searchSessions: { en: 'Search', zh: '搜索' },
  noSessionFound: { en: 'No conversation has this in its title.', zh: '没有标题匹配的会话。' },
  leaveQuestion: { en: 'The agent is still working', zh: '智能体仍在工作' },
  leaveDetail: {
    en: 'Its work ends when you leave, and messages that wait their turn are not sent. The answer so far stays, but its changes to apps are undone.',
    zh: '离开会结束它的工作，排队中的消息不会再发送。已有的回复会保留，但对应用的改动会撤销。',
  },
  leaveSession: { en: 'Stop and leave', zh: '停止并离开' },
  staySession: { en: 'Stay here', zh: '留在这里' },
  cancel: { en: 'Cancel', zh: '取消' },
});
