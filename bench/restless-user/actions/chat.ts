import { setTimeout as sleep } from 'node:timers/promises';
import { FATES } from '../model.ts';
import { has, type RestlessUser } from '../user.ts';

export const openChat = (user: RestlessUser) =>
  user.enterChat(user.chance.pick('Cancel', 'Continue', 'Discard app changes'));

export async function typeDraft(user: RestlessUser) {
  await user.enterChat();
  await user.desktop.click(user.composer());
  await user.desktop.press('ctrl+End');
  const text = user.word('c');
  user.conversation.draft += text;
  await user.typeWithPause(text);
}

export async function send(user: RestlessUser) {
  await user.enterChat();
  const text = `${user.word('m')} ${user.chance.pick(...FATES)}`;
  await user.write(user.composer(), text);
  await user.desktop.press('Return');
  user.conversation.draft = '';
  user.conversation.sent.push(text);
  // The chat ignores a second message within two seconds, on purpose.
  await sleep(2000);
}

export async function stopAnswer(user: RestlessUser) {
  await user.enterChat();
  if (!(await user.tryClick(user.button('Stop')))) return false;
  const question = user.desktop.shell.getByRole('dialog');
  const answer = user.chance.pick('Stop', 'Keep going');
  await user.tryClick(question.getByRole('button', { name: answer })).catch(async (error) => {
    // The answer may have ended first, and its question with it.
    if (await question.isVisible()) throw error;
  });
}

export async function newConversation(user: RestlessUser) {
  if (!(await user.tryClick(user.button('New conversation')))) return false;
  // An empty conversation is used again.
  if (!(await leaveAnswer(user)) || user.conversation.sent.length === 0) return;
  user.conversation = { draft: '', sent: [] };
  user.conversations.push(user.conversation);
}

export async function openConversation(user: RestlessUser) {
  const titles = user.conversations.flatMap(({ sent }) => sent.slice(0, 1));
  if (titles.length === 0) return false;
  const title = user.chance.pick(...titles);
  const entry = user.desktop.shell.locator(`[data-session][title="${title}"]`);
  if (!(await user.tryClick(entry))) return false;
  if (!(await leaveAnswer(user))) return;
  user.conversation = user.conversations.find(({ sent }) => sent[0] === title) ?? user.conversation;
}

/** False if the user prefers to wait for the answer. */
async function leaveAnswer(user: RestlessUser): Promise<boolean> {
  if (!(await has(user.button('Stop and leave')))) return true;
  const choice = user.chance.pick('Stop and leave', 'Stay here');
  await user.answer(user.button(choice));
  return choice === 'Stop and leave';
}
