import { sampleFiles, zipOf } from '../../../testing/sample-package.ts';
import { installApp } from '../../../testing/tool-servers.ts';
import { samplePage } from '../sample-page.ts';
import { CAPABILITIES, eventually, has, type RestlessUser } from '../user.ts';

export async function openApp({ desktop, chance, apps, row }: RestlessUser) {
  await desktop.click(row(chance.pick(...apps.keys())));
}

export async function typeMemo(user: RestlessUser) {
  const { app, frame } = await user.enterApp();
  await user.desktop.click(frame.locator('#memo'));
  await user.desktop.press('ctrl+End');
  const text = user.word('t');
  app.memo += text;
  await user.desktop.type(text);
}

export async function addEntry(user: RestlessUser) {
  const { app, frame } = await user.enterApp();
  const text = user.word('e');
  await user.write(frame.locator('#entry'), text);
  app.saved.push(text);
  if (user.chance.pick('enter', 'button') === 'enter') await user.desktop.press('Return');
  else await user.desktop.click(frame.locator('#add'));
}

export async function addInDialog(user: RestlessUser) {
  const { app, frame } = await user.enterApp();
  await user.desktop.click(frame.locator('#open'));
  await frame.locator('#answer').waitFor();
  const text = user.word('d');
  app.saved.push(text);
  await user.desktop.type(text);
  await user.desktop.press('Return');
}

/** The page stands still until its question is answered. */
export async function answerQuestion(user: RestlessUser) {
  const { desktop, chance } = user;
  const { frame } = await user.enterApp();
  await desktop.click(frame.locator('#ask'));
  await desktop.frame.getByRole('dialog').waitFor();
  const key = chance.pick('Return', 'Escape');
  await desktop.press(key);
  const wanted = `answered ${key === 'Return'}`;
  const status = () => frame.locator('#status').innerText({ timeout: 1000 });
  const seen = await eventually(status, (text) => text === wanted);
  if (seen !== wanted) throw new Error(`after ${key}, the app shows "${seen}"`);
}

export async function closeApp(user: RestlessUser) {
  const id = await user.shownAppId();
  if (!(await user.tryClick(user.button('Close app')))) return false;
  const app = user.apps.get(id ?? '');
  if (app) app.memo = '';
}

export async function searchApp(user: RestlessUser) {
  const { chance, apps, desktop, row } = user;
  if (!(await has(user.search()))) return false;
  const id = chance.pick(...apps.keys());
  await user.write(user.search(), apps.get(id)?.name ?? '');
  if (chance.pick('enter', 'click') === 'enter') await desktop.press('Return');
  else await desktop.click(row(id));
}

export async function renameApp(user: RestlessUser) {
  const [id, app] = user.pickApp();
  if (!(await user.chooseInMenu(id, 'Rename'))) return false;
  app.name = user.word('name');
  // Slowly, since something may arrive meanwhile.
  await user.write(user.desktop.shell.getByLabel('App name'), app.name, 300);
  await user.desktop.press('Return');
}

export async function openInWindow(user: RestlessUser) {
  const [id] = user.pickApp();
  if (!(await user.chooseInMenu(id, /Open in new window/))) return false;
  await user.desktop.moveAside();
}

export const bringBack = (user: RestlessUser) =>
  user.tryClick(user.button(/Close its tab and show it here/));

export async function deleteApp(user: RestlessUser) {
  if (user.apps.size < 4) return false;
  const [id] = user.pickApp();
  if (!(await user.chooseInMenu(id, 'Delete'))) return false;
  const question = user.desktop.shell.getByRole('alertdialog');
  await user.desktop.click(question.getByRole('button', { name: 'Delete' }));
  user.apps.delete(id);
  user.requests = user.requests.filter(({ appId }) => appId !== id);
}

/** Installs a new app, or another version over one that may be open. */
export async function importApp(user: RestlessUser) {
  const { desktop, apps, chance } = user;
  const isNew = apps.size < 6 && chance.pick('update', 'new') === 'new';
  const [id, { name }] = isNew ? user.addApp(user.word('import')) : user.pickApp();
  const { manifest, files } = nextVersion(user, id, name);
  const buffer = zipOf(sampleFiles(manifest, files));
  const input = desktop.shell.locator('input[accept=".kivo"]');
  await input.setInputFiles({ name: `${name}.kivo`, mimeType: '', buffer });
  await desktop.click(user.button('Install'));
  // A message box asks whether it is the same app.
  if (!isNew) await user.tryClick(desktop.frame.getByRole('button', { name: /^Replace/ }));
  await user.row(id).waitFor();
}

/** A new version arrives while the user goes on. */
export async function updateApp(user: RestlessUser) {
  const [id, { name }] = user.pickApp();
  await installApp(user.desktop, nextVersion(user, id, name));
}

function nextVersion(user: RestlessUser, id: string, name: string) {
  const version = user.word('1.0.');
  const manifest = { id, name, version, capabilities: CAPABILITIES };
  return { manifest, files: { 'index.html': samplePage(`${name} ${version}`) } };
}
