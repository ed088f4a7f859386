import { createHmac, hash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Frame, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { findAppPage, writeApp } from '../app-views.ts';
import { type OpenDesktop, waitFor } from '../desktop-driver.ts';
import { buildDocx, DOCUMENT_APP, GIF_HEADER, paragraph, readDocx } from '../documents.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { openScriptedChat } from '../scripted-chat.ts';
import { submitText } from '../typing.ts';

const appId = 'app.local.writer';
const signingSecret = 'test-secret';
const turns: ModelTurn[] = [];
let model: ModelServer;
let speech: WebSocketServer;
let desktop: OpenDesktop;
let app: Page;
let panel: Frame;

/** Stands in for the speech service, which checks a ticket's signature. */
async function startSpeechService(): Promise<WebSocketServer> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  server.on('connection', (socket, { url = '' }) => {
    const { pathname, searchParams: query } = new URL(url, 'ws://speech');
    const signed = `GET:${pathname}:${query.get('ts')}:${query.get('device')}:${hash('sha256', '')}`;
    const isValid =
      createHmac('sha256', signingSecret).update(signed).digest('hex') === query.get('sig');
    server.emit('ticket', { pathname, device: query.get('device'), isValid });
    socket.close();
  });
  await once(server, 'listening');
  return server;
}

beforeAll(async () => {
  model = await startModelServer({ turns: () => turns.shift() ?? { text: 'Unscripted' } });
  speech = await startSpeechService();
  const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
  writeApp({ userData: join(home, 'user-data') }, appId, DOCUMENT_APP.files, DOCUMENT_APP.manifest);
  desktop = await openScriptedChat(model, home, {
    KIVOSTRELL_ASR_URL: `ws://127.0.0.1:${(speech.address() as AddressInfo).port}`,
    KIVO_HMAC_SECRET: signingSecret,
  });
  await desktop.shell.locator(`[data-app="${appId}"]`).click();
  app = await findAppPage(desktop, appId);
  const isPanel = (frame: Frame) => frame.url().includes(`app-agent.html?appId=${appId}`);
  panel = await waitFor(desktop.program, () => desktop.shell.frames().find(isPanel), 'the panel');
});

afterAll(async () => {
  await desktop?.close();
  await model?.close();
  speech?.close();
});

/** Has the agent call the tools in one turn, and returns what each answered. */
async function callTools(
  ...tools: { name: string; input: Record<string, unknown> }[]
): Promise<string[]> {
  const text = `Finished ${model.requests.length}.`;
  turns.push({ tools }, { text });
  await submitText(panel.getByRole('textbox'), 'Please work on the document');
  await panel.getByRole('log').getByText(text).waitFor();
  const results: { content: string }[] = model.requests.at(-1)?.body.messages.at(-1).content;
  return results.map(({ content }) => content);
}

const replace = (find: string, replacement: string) => ({
  name: 'applyCurrentDocumentTextReplacements',
  input: { replacements: [{ find, replace: replacement }] },
});

test('the agent edits the document that is open in the app', async () => {
  const path = join(desktop.home, 'letter.docx');
  writeFileSync(path, buildDocx(paragraph('标', '题 小贴士') + paragraph('Tips: hello')));
  writeFileSync(join(desktop.home, 'photo.gif'), GIF_HEADER);
  await desktop.answer('open-dialog', [path]);
  await app.getByRole('button', { name: 'Open' }).click();
  await app.getByText('letter.docx, version 1').waitFor();

  const [text = ''] = await callTools({ name: 'getCurrentDocumentText', input: {} });
  expect(JSON.parse(text)).toMatchObject({ path, visibleText: '标\n题 小贴士\nTips: hello' });
  expect(JSON.stringify(model.requests.at(-1)?.body.system)).toContain('Current Document Tools');

  await desktop.answer('message-box', { button: 0 });
  const results = await callTools(replace('标题', 'Title'), replace('hello', 'goodbye'), {
    name: 'insertImageAfterCurrentDocumentText',
    input: { imagePath: '~/photo.gif', anchorText: 'Tips:' },
  });
  expect(results.map((result) => JSON.parse(result))).toMatchObject([
    { reload: { ok: true }, verification: { remainingCjkTextRuns: [{ text: ' 小贴士' }] } },
    { reload: { ok: true }, replacementsApplied: 1 },
    { reload: { ok: true }, relationshipId: 'rId1' },
  ]);
  await app.getByText('letter.docx, version 4').waitFor();
  const edited = readFileSync(path);
  expect(readDocx(edited)['word/document.xml']).toMatch(/>Title<.*Tips: goodbye.*<w:drawing>/);
  expect(await app.evaluate('kivostrell.office.exportSession(session.sessionId)')).toMatchObject({
    base64: edited.toString('base64'),
  });
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  if (folder) await desktop.screenshot(join(folder, 'document-edited.png'));
});

test("an app reaches neither the user's other documents nor the desktop's token", async () => {
  const path = join(desktop.home, 'private', 'diary.docx');
  const diary = buildDocx(paragraph('Dear diary'));
  mkdirSync(join(path, '..'));
  writeFileSync(path, diary);
  await app.evaluate(`session.sourcePath = ${JSON.stringify(path)}`);
  expect(
    await callTools({ name: 'getCurrentDocumentText', input: {} }, replace('Dear', 'Hi')),
  ).toEqual([
    expect.stringContaining('no read access'),
    expect.stringContaining('no write access'),
  ]);
  expect(readFileSync(path)).toEqual(diary);

  const token = { name: 'a.txt', sourcePath: join(desktop.userData, 'cli-bridge.json') };
  expect(await app.evaluate(`kivostrell.office.createSession(${JSON.stringify(token)})`)).toEqual({
    __error: 'BRIDGE_ERROR',
    message: expect.stringContaining('only allowed from trusted'),
  });
});

test('the speech service accepts the ticket of an app', async () => {
  const ticket = once(speech, 'ticket');
  await app.evaluate(
    "kivostrell.media.getAsrTicket().then(({ url }) => kivostrell.invoke('ws.connect', { url }))",
  );
  expect(await ticket).toEqual([{ pathname: '/v2/asr/stream', device: appId, isValid: true }]);
});

test("an app with the right to it inspects the live agent's memory and state", async () => {
  await app.evaluate(
    "kivostrell.invoke('kivoagent:domain-seed:upsert', { inline: 'Use A4 paper' })",
  );
  expect(
    await app.evaluate(`Promise.all([
      kivostrellBridge.memory.search('paper'),
      kivostrellBridge.memory.querySql('l2_facts', { where: { app_id: '${appId}' } }),
      kivostrellBridge.memory.read('skills/kivostrell-build/SKILL.md'),
      kivostrellBridge.memory.list('app-agents/${appId}'),
    ])`),
  ).toMatchObject([
    { ok: true, entries: [{ text: 'Use A4 paper' }] },
    { ok: true, rows: [{ summary: 'Use A4 paper' }] },
    { ok: true, content: expect.stringContaining('name: kivostrell-build') },
    { ok: false, error: expect.stringContaining('conversations') },
  ]);

  const takeSnapshot = () => app.evaluate('kivostrell.system.getAgentSnapshot()');
  await expect.poll(takeSnapshot).toMatchObject({
    sections: { memory: { status: 'available' }, schedules: { status: 'available' } },
    overview: {
      currentAiLabel: 'Custom model · claude-scripted',
      sessionCount: 3,
      totalToolCalls: 6,
    },
    apps: { items: [{ appId, name: 'Writer' }] },
  });
  expect(JSON.stringify(await takeSnapshot())).not.toContain('test-key');
});
