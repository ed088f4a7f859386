// What the bots themselves write into a chat, beside the agent's answers.
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';

const im = defineTexts({
  working: { en: 'Working…', zh: '处理中…' },
  /** After the user's own "stop". */
  cancelled: { en: 'Cancelled', zh: '已取消' },
  interrupted: {
    en: 'Interrupted. Send your message again if you still need an answer.',
    zh: '已中断。如仍需要回复，请重新发送该消息。',
  },
  waits: {
    en: '(I am still at your earlier message, and read this one afterwards. Reply “stop” to end them all.)',
    zh: '（我还在处理上一条消息，之后再看这一条。回复「停止」可全部取消。）',
  },
  slowModel: {
    en: 'Working… (the model is slow to answer, please wait)',
    zh: '处理中…（模型响应较慢，请稍候）',
  },
  newConversation: {
    en: 'A new conversation begins here. I no longer know what was said before.',
    zh: '新对话从这里开始，之前的内容我不再记得。',
  },
  sayYes: {
    en: '(Reply “yes” to allow it. Nothing is done without your yes.)',
    zh: '（回复「可以」即表示允许；未经你同意，不会执行。）',
  },
  askedInGroup: {
    en: 'This is for a message to your bot in a group chat.',
    zh: '这是为了处理群聊中发给你机器人的一条消息。',
  },
  shallI: { en: 'Shall I do it like this?', zh: '要这样做吗？' },
  seeAttachment: { en: '(see the attachment)', zh: '（见附件）' },
  fileNotSent: { en: '[File not sent: {name}]', zh: '[文件发送失败: {name}]' },
  fileWithheld: {
    en: 'The agent has read texts that may come from others, so it only sends files that it has just made. Ask for this one by itself, in your own chat with the bot.',
    zh: '智能体读过可能来自他人的内容，因此只发送它刚刚生成的文件。请在你与机器人的私聊中单独索取该文件。',
  },
  emptyAnswer: { en: '(empty answer)', zh: '(空响应)' },
  unfinished: {
    en: '(The task is not finished. Reply “continue” to go on.)',
    zh: '（任务尚未完成，回复「继续」可以接着做）',
  },
  stalled: {
    en: '(The task did not respond for long and was stopped.)',
    zh: '（任务长时间无响应，已自动中止）',
  },
  stalledEmpty: {
    en: '(The task did not respond for long and was stopped. Send your message again to retry.)',
    zh: '（任务长时间无响应，已自动中止。可重新发送消息再试一次）',
  },
  bindQuestion: {
    en: '**{name}** wants to send messages to this chat. Press the button to allow it.',
    zh: '**{name}** 想向本会话主动推送消息，点击确认订阅。',
  },
  bindConfirm: { en: 'Allow messages', zh: '确认订阅' },
  anApp: { en: 'An app', zh: '应用' },
});

/** In the language of the desktop, whose user owns the bot. Never rejects. */
export async function getImTranslator() {
  const locale = await readMainWindowLocale();
  return createTranslator({ im }, () => locale);
}
export type ImTranslator = Awaited<ReturnType<typeof getImTranslator>>;
