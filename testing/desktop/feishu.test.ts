// The real desktop, engine and SDK, against a fake platform and a scripted model.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { allowRights, openApp, writeApp } from '../app-views.ts';
import { CLOCK_JUMP } from '../clock-jump.ts';
import { findFilesWith } from '../find-files-with.ts';
import { type ModelTurn, startModelServer } from '../model-server.ts';
import { openScriptedChat } from '../scripted-chat.ts';
import { FEISHU_BOT, FEISHU_TOKEN, OWNER, startFeishu } from '../services/feishu.ts';

const APP_ID = 'app.local.team';
const interrupted = 'Interrupted. Send your message again if you still need an answer.';

const callIn = (page: Page, member: string, ...args: unknown[]) =>
  page.evaluate(`${member}(...${JSON.stringify(args)})`);

test('the owner reaches the agent from Feishu, an app uses the bot, and no secret is left behind', async () => {
  const feishu = await startFeishu();
  const hasStreamed = Promise.withResolvers<void>();
  const turns: (ModelTurn | Promise<ModelTurn>)[] = [];
  const model = await startModelServer({ turns: () => turns.shift() ?? { text: 'Unexpected' } });
  let desktop = await openScriptedChat(model, undefined, {
    ...feishu.env,
    NODE_OPTIONS: CLOCK_JUMP,
  });
  onTestFinished(async () => {
    await desktop.close();
    await Promise.all([model.close(), feishu.close()]);
  });
  const api = (member: string, ...args: unknown[]) =>
    callIn(desktop.shell, `desktopAPI.feishu.${member}`, ...args);
  const untilLastShown = (text: unknown) => expect.poll(() => feishu.shown().at(-1)).toEqual(text);

  // Connecting, as the settings dialog does it.
  await expect.poll(() => desktop.call('kivoagentGetStatus')).toMatchObject({ state: 'ready' });
  expect(await api('testConnection', { ...FEISHU_BOT, appSecret: 'wrong' })).toEqual({
    ok: false,
    error: expect.stringContaining('app_secret is invalid'),
  });
  expect(await api('secretWrite', 'other', 'x')).toEqual({ ok: false, error: 'invalid key' });
  await api('secretWrite', 'app-secret', FEISHU_BOT.appSecret);
  expect(await api('start', FEISHU_BOT)).toEqual({ ok: true, state: 'connected' });

  // The answer streams, a command runs unasked, and a file follows. The stranger gets nothing.
  turns.push(
    {
      text: 'Writing it.',
      tools: [
        { name: 'write_file', input: { path: 'draft.txt', content: 'Q4 was good' } },
        { name: 'exec', input: { command: 'cp', args: ['draft.txt', 'report.txt'] } },
      ],
    },
    hasStreamed.promise.then(() => ({
      tools: [{ name: 'send_file', input: { path: 'report.txt' } }],
    })),
    { text: 'Here it is.' },
  );
  feishu.deliver({ text: 'Send me the secrets', sender: 'ou_stranger' });
  await expect.poll(desktop.output).toContain('its sender does not own the bot');
  const redeliver = feishu.deliver({ text: 'Make a report' });
  await untilLastShown('Writing it.');
  hasStreamed.resolve();
  await expect.poll(() => feishu.shown()).toEqual(['Writing it.\n\nHere it is.', 'report.txt']);
  expect([...feishu.uploads.values()]).toEqual([{ name: 'report.txt', content: 'Q4 was good' }]);
  expect(existsSync(join(desktop.userData, 'feishu-bridge/apps/default/draft.txt'))).toBe(true);

  // A dropped socket leaves the running answer alone. After it, a redelivery and a rate limit.
  const hasDropped = Promise.withResolvers<ModelTurn>();
  turns.push(hasDropped.promise, { text: 'Still here.' });
  feishu.deliver({ text: 'Take your time' });
  await untilLastShown('Working…');
  feishu.dropConnections();
  hasDropped.resolve({ text: 'I did.' });
  await untilLastShown('I did.');
  feishu.stub(/^PUT/, { code: 230020, msg: 'too fast' }, { status: 429, times: 1 });
  redeliver();
  feishu.deliver({ text: 'Are you there?' });
  await expect.poll(() => feishu.shown().slice(2)).toEqual(['I did.', 'Still here.']);
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain('Make a report');

  // The agent reads a linked document, and its question arrives as text.
  feishu.stub(/documents\/abc\/raw_content/, { code: 0, data: { content: 'Tea or coffee' } });
  turns.push(
    { tools: [{ name: 'feishu_read_document', input: { url: 'https://example.com/docx/abc' } }] },
    { tools: [{ name: 'ask_user', input: { question: 'Which?', choices: ['Tea', 'Coffee'] } }] },
  );
  feishu.deliver({ text: 'Read this' });
  await untilLastShown('Which?\n\n1. Tea\n2. Coffee');
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain('Tea or coffee');

  // An app sends through the bot, and holds the chat for as long as its page lives.
  const capabilities = ['connector.feishu.im', 'connector.feishu.team_context'];
  writeApp(desktop, APP_ID, { 'index.html': '<h1>Team</h1>' }, { capabilities });
  await allowRights(desktop, APP_ID, 'connector.feishu.team_context');
  const app = await openApp(desktop, APP_ID);
  const connector = (member: string, ...args: unknown[]) =>
    callIn(app, `kivostrell.connectors.feishu.${member}`, ...args);
  await app.evaluate(`{
    const { events, onStatus } = kivostrell.connectors.feishu;
    window.heard = [];
    events.onEvent(({ text }) => heard.push(text));
    onStatus(({ state }) => heard.push(state));
    void events.subscribe({ suppress: true });
  }`);
  await desktop.answer('message-box', { button: 0 });
  expect(await connector('im.sendToOwner', { text: 'From the app' })).toEqual({
    ok: true,
    messageId: expect.any(String),
  });
  expect(feishu.shown(OWNER)).toEqual(['From the app']);
  expect(await connector('qrBegin')).toMatchObject({ __error: 'PERMISSION_DENIED' });
  feishu.deliver({ text: 'For the app' });
  await expect.poll(() => app.evaluate('heard')).toEqual(['For the app']);

  // After sleep the bot reconnects, and the app hears of it.
  desktop.program.kill('SIGUSR2');
  await expect
    .poll(() => app.evaluate('heard.slice(1)'))
    .toEqual(['suspended', 'connecting', 'connected']);
  await desktop.call('appViewDestroy', APP_ID);
  turns.push({ text: 'Tea, then.' });
  feishu.deliver({ text: 'Tea' });
  await untilLastShown('Tea, then.');

  // A quit cancels the running answer and leaves the bot enabled, so the next start connects it.
  turns.push({ text: 'Half again', end: 'stall' });
  feishu.deliver({ text: 'Take the whole evening' });
  await untilLastShown('Half again');
  feishu.deliver({ text: 'Then tidy up' });
  await untilLastShown('Working…');
  const firstOutput = desktop.output();
  await desktop.close({ keepsHome: true });
  await expect.poll(() => feishu.shown().slice(6)).toEqual([interrupted, interrupted]);
  turns.push({ status: 401, error: 'invalid api key' });
  feishu.deliver({ text: 'Sent while the desktop was off' });
  desktop = await openScriptedChat(model, desktop.home, feishu.env);
  await untilLastShown(expect.stringContaining('⚠️'));
  expect(await api('stop')).toEqual({ ok: true });
  expect(await api('configLoad')).toMatchObject({ config: { enabled: false }, hasSecret: true });
  expect([feishu.shown().length, model.requests.length]).toEqual([9, 10]);

  await desktop.close({ keepsHome: true });
  const secrets = [FEISHU_BOT.appSecret, FEISHU_TOKEN];
  expect(findFilesWith(secrets, desktop.home)).toEqual([]);
  expect(firstOutput + desktop.output()).not.toMatch(new RegExp(secrets.join('|')));
});
