import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { callBridge } from '../../../contracts/cli-bridge/client.ts';
import { sampleFiles, zipOf } from '../../../testing/sample-package.ts';
import { installApp } from '../../../testing/tool-servers.ts';
import { EMPTY_MEMO, FIELDS, samplePage } from '../sample-page.ts';
import { CAPABILITIES, eventually, has, type RestlessUser } from '../user.ts';

export async function openApp({ desktop, chance, apps, row }: RestlessUser) {
  await desktop.click(row(chance.pick(...apps.keys())));
}

export async function typeMemo(user: RestlessUser) {
  const { app, frame } = await user.enterApp();
  await user.desktop.click(frame.locator(FIELDS.memo));
  await user.desktop.press('ctrl+End');
  const text = user.word('t');
  app.memo += text;
  await user.typeWithPause(text);
}

export async function addEntry(user: RestlessUser) {
  const { app, frame } = await user.enterApp();
  const text = user.word('e');
  await user.write(frame.locator(FIELDS.entry), text);
  app.saved.push(text);
  if (user.chance.pick('enter', 'button') === 'enter') await user.desktop.press('Return');
  else await user.desktop.click(frame.locator('#add'));
}

export async function addInDialog(user: RestlessUser) {
  const { app, frame } = await user.enterApp();
  // A merge that the user has just asked for may close it again.
  do await user.desktop.click(frame.locator('#open'));
  while (!(await eventually(() => frame.locator(FIELDS.answer).isVisible(), Boolean, 10_000)));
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
  const isAsked = () => Promise.all(desktop.windows().map((one) => has(one.getByRole('dialog'))));
  await eventually(isAsked, (answers) => answers.includes(true));
  const key = chance.pick('Return', 'Escape');
  await desktop.press(key);
  const wanted = `answered ${key === 'Return'}`;
  const status = () => frame.locator('#status').innerText({ timeout: 1000 });
  const seen = await eventually(status, (text) => text === wanted);
  if (seen !== wanted) throw new Error(`after ${key}, the app shows "${seen}"`);
}

/** An agent tries another app than the one in front. */
export async function letAgentClick(user: RestlessUser) {
  const [appId] = user.pickApp();
  if (appId === (await user.shownAppId())) return false;
  await callBridge('interact', {
    appId,
    discoveryPath: join(user.home, 'user-data/cli-bridge.json'),
    input: { steps: [{ type: 'click', selector: FIELDS.memo }], includeSnapshot: false },
  });
}

export async function closeApp(user: RestlessUser) {
  const id = await user.shownAppId();
  if (!(await user.tryClick(user.button('Close app')))) return false;
  const app = user.apps.get(id ?? '');
  if (app) app.memo = EMPTY_MEMO;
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
  await user.answer(question.getByRole('button', { name: 'Delete' }));
  user.apps.delete(id);
  user.requests = user.requests.filter(({ appId }) => appId !== id);
}

/** Installs a new app, or another version over one that may be open. */
export async function importApp(user: RestlessUser) {
  const input = user.desktop.shell.locator('input[accept=".kivo"]');
  if ((await input.count()) === 0) return false;
  const isNew = user.apps.size < 6 && user.chance.pick('update', 'new') === 'new';
  const [id] = isNew ? user.addApp(user.word('import')) : user.pickApp();
  const { manifest, files } = nextVersion(user, id);
  const buffer = zipOf(sampleFiles(manifest, files));
  await input.setInputFiles({ name: 'app.kivo', mimeType: '', buffer });
  await user.answer(user.button('Install'));
  await allowReplacing(user, id, manifest.version);
  const shownId = await eventually(user.shownAppId.bind(user), (one) => one === id);
  if (shownId !== id) throw new Error(`${shownId} is shown instead of ${id}`);
}

/** A new version arrives while the user goes on. */
export async function updateApp(user: RestlessUser) {
  const [id] = user.pickApp();
  const next = nextVersion(user, id);
  const { version } = next.manifest;
  await Promise.all([installApp(user.desktop, next), allowReplacing(user, id, version)]);
}

/** The program asks first if the app has changes that would be lost. */
async function allowReplacing(user: RestlessUser, id: string, version: string) {
  const replace = user.desktop.frame.getByRole('button', { name: 'Replace', exact: true });
  const isAsked = () => replace.isVisible();
  const copies = join(user.home, 'user-data/apps', id, '*/manifest.json');
  const isInstalled = () =>
    globSync(copies).some((path) => readFileSync(path, 'utf8').includes(version));
  await eventually(
    async () => isInstalled() || (await isAsked()),
    (isDone) => isDone === true,
  );
  if (await isAsked()) await user.answer(replace);
}

function nextVersion(user: RestlessUser, id: string) {
  const version = user.word('1.0.');
  // The user may have renamed the app; its packages keep their name.
  const name = id.replace('app.local.', '');
  const manifest = { id, name, version, capabilities: CAPABILITIES };
  return { manifest, files: { 'index.html': samplePage(`${name} ${version}`) } };
}
