import { has, type RestlessUser } from '../user.ts';

/** Describes an app, and has it made or leaves it at that. */
export async function createApp(user: RestlessUser) {
  const { desktop, chance, requests } = user;
  // While another app is being created, the button says so.
  if (!(await user.tryClick(user.button('Create App')))) return false;
  const text = `make ${user.word('w')} an app`;
  await user.write(desktop.shell.getByRole('textbox', { name: 'Describe your app' }), text);
  if (chance.pick('submit', 'leave') === 'leave') return;
  requests.push({ appId: (await user.shownAppId()) ?? '', text });
  await desktop.press('Return');
}

/** The app builder says what it has understood, and waits for a yes. */
export async function confirmCreation(user: RestlessUser) {
  const confirm = user
    .editor()
    .contentFrame()
    .getByRole('button', { name: /Create it/ });
  return (await has(user.editor())) && user.tryClick(confirm);
}

/** The scripted model answers "what" without changing the app, and refuses a key once. */
const REQUESTS = [
  'add WORD to the title',
  'what does WORD mean',
  'add WORD with a refused key',
  'continue',
];

export async function edit(user: RestlessUser) {
  const { id } = await user.enterApp();
  const field = await user.enterEditor();
  if (!field) return false;
  const text = user.chance.pick(...REQUESTS).replace('WORD', user.word('w'));
  await user.write(field, text);
  await user.desktop.press('Return');
  user.requests.push({ appId: id, text });
}

/** Writes a long request without sending it, while earlier ones are worked on. */
export async function prepareEdit(user: RestlessUser) {
  await user.enterApp();
  const field = await user.enterEditor();
  if (!field) return false;
  await user.write(field, 'the quick brown fox jumps over the lazy dog', 200);
  await user.desktop.press('ctrl+a', 'BackSpace');
}

export async function stopEdit(user: RestlessUser) {
  const stop = user.editor().contentFrame().getByRole('button', { name: 'Stop', exact: true });
  return (await has(user.editor())) && user.tryClick(stop);
}

export const merge = (user: RestlessUser) => settle(user, 'Merge');
export const discard = (user: RestlessUser) => settle(user, 'Discard');

async function settle(user: RestlessUser, action: 'Merge' | 'Discard') {
  const question = user.desktop.shell.getByRole('dialog');
  // Disabled while the app is being edited.
  if (!(await user.tryClick(user.button(action))) || !(await has(question))) return false;
  const answer = user.chance.pick(action, 'Cancel');
  await user.answer(question.getByRole('button', { name: answer }));
}

export const switchCopy = (user: RestlessUser) =>
  user.tryClick(user.desktop.shell.getByRole('tab', { name: user.chance.pick('Main', 'Branch') }));

export const foldEditor = (user: RestlessUser) => user.tryClick(user.button('Collapse editor'));
