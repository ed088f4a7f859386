// Which version of an app the user was told of, sees, shares, and finds after a crash.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type RunningRelay, startRelay } from '@kivostrell/share-relay/relay';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ShareRegistration } from '../../contracts/ipc/share.ts';
import { findAppPage } from '../app-views.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';

let model: ModelServer;
let relay: RunningRelay;
let desktop: OpenDesktop;
const turns: ModelTurn[] = [];

const open = (home?: string) =>
  openScriptedChat(model, home, { KIVOSTRELL_SHARE_TUNNEL_URL: relay.tunnelUrl });

beforeAll(async () => {
  relay = await startRelay({ secret: 'the secret of the test relay' });
  model = await startModelServer({
    turns: () => turns.shift() ?? { text: 'It is meant like this.' },
  });
  desktop = await open();
});
afterAll(async () => {
  await desktop?.close();
  await Promise.all([model?.close(), relay?.close()]);
});

const idOf = (name: string) => `app.local.${name.toLowerCase()}`;
const titled = (title: string) => `<!doctype html><title>App</title><h1>${title}</h1>`;
/** Without them, each delivery ends with a question to the agent. */
const journeysFor = (title: string) =>
  JSON.stringify([{ goal: 'see the title', steps: [['sees', title]] }]);
const chat = () => desktop.shell.getByRole('log');
const openChat = () => desktop.shell.getByRole('button', { name: 'KivoAgent Chat' }).click();

/** The newest card of the app, which says this once the run has ended. */
async function seeCard(name: string, text: string): Promise<void> {
  await desktop.shell.locator('[data-stop]').waitFor({ state: 'detached' });
  await openChat();
  const card = chat().locator('.notice-card').filter({ hasText: name }).last();
  await card.getByText(text, { exact: true }).waitFor();
}

async function crash(): Promise<void> {
  desktop.program.kill('SIGKILL');
  await desktop.close({ keepsHome: true });
  desktop = await open(desktop.home);
}

async function ask(text: string, ...answers: ModelTurn[]): Promise<void> {
  turns.splice(0, turns.length, ...answers);
  await openChat();
  await say(desktop.shell, text);
}

const write = (name: string, files: Record<string, string>): ModelTurn => ({
  tools: Object.entries(files).map(([file, content]) => ({
    name: 'write_file',
    input: { path: `apps/${idOf(name)}/${file}`, content },
  })),
});

/** Asks for another title in the main chat, and waits for the card. */
async function retitle(name: string, title: string, more: Record<string, string> = {}) {
  const ready = `<!--KIVO_APP_READY:{"appId":"${idOf(name)}"}-->`;
  const card = { text: `Title ${title}. ${ready}` };
  const files = { ...more, 'journeys.json': journeysFor(title), 'index.html': titled(title) };
  await ask(`Title ${title}, please`, write(name, files), card);
  await chat().getByText(`Title ${title}.`).last().waitFor({ state: 'attached' });
}

const appPage = async (name: string) => {
  await desktop.shell.locator(`[data-app="${idOf(name)}"]`).click();
  const page = await findAppPage(desktop, idOf(name));
  return page.locator('h1').innerText({ timeout: 1_000 }).catch(String);
};

async function visitorsPage(name: string): Promise<string | undefined> {
  const registerApp = `desktopAPI.share.registerApp('${idOf(name)}', null, {})`;
  const { link } = await desktop.shell.evaluate<ShareRegistration>(registerApp);
  const page = await (await fetch(link.wan)).text();
  return /<h1>(.*)<\/h1>/.exec(page)?.[1];
}

/** Now and after a crash, the user and their visitors have this version. */
async function expectVersion(name: string, title: string): Promise<void> {
  for (const isRestarted of [false, true]) {
    if (isRestarted) await crash();
    await expect.poll(() => appPage(name)).toBe(title);
    expect(await visitorsPage(name)).toBe(title);
  }
}

const tool = { name: 'list', kind: 'read', mcp_instruction: 'Lists everything.' };
const manifestOf = (name: string, exports: object[]) =>
  JSON.stringify({
    ...{ schema_version: 2, id: idOf(name), version: '1.0.0', name, entry: 'index.html' },
    ...(exports.length > 0 && { exports }),
  });

test.for([
  ['Plain', []],
  ['Tools', [tool]],
] as const)('each edit in the main chat becomes the app: %s', async ([name, exports]) => {
  await retitle(name, 'ZERO', { 'manifest.json': manifestOf(name, [...exports]) });
  await seeCard(name, 'Created');
  for (const title of ['FIRST', 'SECOND']) {
    await retitle(name, title);
    await seeCard(name, 'Updated');
  }
  await expectVersion(name, 'SECOND');
  // The agent of the app's editor can read them.
  const archive = join(desktop.userData, 'app-archives', idOf(name));
  const pages = readdirSync(archive).map((version) => join(archive, version, 'index.html'));
  const titles = pages.map((page) => /<h1>(.*)<\/h1>/.exec(readFileSync(page, 'utf8'))?.[1]);
  expect(titles.sort()).toEqual(['FIRST', 'ZERO']);
});

test('an edit in the main chat leaves a change waiting that the user has not merged, until they do', async () => {
  const branch = join(desktop.userData, 'apps', idOf('Plain'), 'branch');
  writeFileSync(join(branch, 'undecided.js'), '');
  await retitle('Plain', 'THIRD');
  await seeCard('Plain', 'The app doesn’t have its latest changes yet. They wait to be merged.');
  await expectVersion('Plain', 'SECOND');
  await openChat();
  await chat().getByRole('button', { name: 'Merge', exact: true }).click();
  await desktop.shell.locator('[role=dialog] button:focus', { hasText: 'Merge' }).press('Enter');
  await expectVersion('Plain', 'THIRD');
});

test('what a crash interrupts waits for the next message of its conversation', async () => {
  const half = write('Garden', {
    'manifest.json': manifestOf('Garden', []),
    'journeys.json': journeysFor('GROWN'),
    'index.html': titled('GROWN'),
  });
  await ask('Make a garden app', half, { text: 'Almost', end: 'stall' });
  await chat().getByText('Almost').waitFor();
  await crash();
  const ready = '<!--KIVO_APP_READY:{"appId":"app.local.garden"}-->';
  await ask('Please go on', { text: `Grown. ${ready}` });
  await chat().getByText('Grown.').waitFor({ state: 'attached' });
  await seeCard('Garden', 'Created');
  await expect.poll(() => appPage('Garden')).toBe('GROWN');
});
