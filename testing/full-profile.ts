// A profile in which every subsystem has been used, with a distinct key for every secret.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { startRelay } from '@kivostrell/share-relay/relay';
import type { ShareRegistration } from '../contracts/ipc/share.ts';
import { openApp } from './app-views.ts';
import { counterPage, writePage } from './authoring-script.ts';
import { type OpenDesktop, waitFor } from './desktop-driver.ts';
import { answerPrompts } from './device-app.ts';
import { launchMarketplace } from './marketplace-service.ts';
import { type ModelTurn, startModelServer } from './model-server.ts';
import { say } from './scripted-chat.ts';
import { CAPTCHA_ANSWER, SMS_CODE, startAccountService } from './services/account.ts';
import { startFeedbackService } from './services/feedback.ts';
import { FEISHU_BOT, FEISHU_TOKEN, startFeishu } from './services/feishu.ts';
import { startWechat, WECHAT_TOKEN } from './services/wechat.ts';
import { visit } from './share-visitor.ts';
import { installApp } from './tool-servers.ts';

export const CHAT_APP = 'app.local.app-tally';
export const DIARY_APP = 'app.local.diary';

/** No redaction rule recognizes these, so a key that reaches a log stays visible there. */
const plant = (name: string) => `planted+${name}/${randomUUID().slice(0, 8)}`;

type Services = Awaited<ReturnType<typeof startServices>>;

export async function startServices() {
  const keys: Record<'model' | 'app' | 'github' | 'speech', string> & Record<string, string> = {
    ...{ model: plant('model'), app: plant('app'), github: plant('git'), speech: plant('speech') },
    ...{ feishu: FEISHU_BOT.appSecret, feishuTenant: FEISHU_TOKEN, wechat: WECHAT_TOKEN },
  };
  const turns: (ModelTurn | Promise<ModelTurn>)[] = [];
  const model = await startModelServer({
    models: ['scripted-model'],
    slices: 'events',
    turns: ({ body }) => (body.tools?.length && turns.shift()) || { text: 'Noted.' },
  });
  const [account, market, relay, feedback, feishu, wechat] = await Promise.all([
    startAccountService(model),
    launchMarketplace(),
    startRelay({ secret: 'the secret of the test relay' }),
    startFeedbackService(),
    startFeishu(),
    startWechat(),
  ]);
  const env = {
    ...{ ...market.env, ...feishu.env, ...wechat.env },
    KIVOSTRELL_OFFICIAL_API: account.url,
    KIVOSTRELL_FEEDBACK_API: feedback.url,
    KIVOSTRELL_SHARE_TUNNEL_URL: relay.tunnelUrl,
    KIVOSTRELL_GITHUB_TOKEN: keys.github,
    KIVOSTRELL_ASR_URL: 'wss://speech.invalid',
    KIVO_HMAC_SECRET: keys.speech,
    KIVOSTRELL_SERIAL_PORTS: '/dev/null',
  };
  const servers = [model, account, relay, feedback, feishu, wechat];
  const close = () => Promise.all([market.stop(), ...servers.map((server) => server.close())]);
  return { keys, turns, model, market, feedback, feishu, wechat, env, close };
}

/** Adds the keys that services issue to `services.keys`. `whileBuilding` runs during a builder run. */
export async function fillProfile(
  desktop: OpenDesktop,
  services: Services,
  whileBuilding = () => {},
): Promise<void> {
  await setUpModels(desktop, services);
  await makeApps(desktop, services, whileBuilding);
  await keepDiary(desktop, services);
  await joinMarketplace(desktop, services);
  await connectBots(desktop, services);
  const share = await callApi<ShareRegistration>(desktop, 'share.registerApp', CHAT_APP, null, {});
  const visitor = await visit(share);
  await visitor.call('storage.set', { key: 'count', value: 3 });
  visitor.socket.close();
  services.keys.share = share.shareToken;
  await callApi(desktop, 'setUpdateChannel', { beta: true });
  await callApi(desktop, 'appUpdateCheckNow');
}

/** Calls a member of `desktopAPI`, given by its path. Throws if the reply is a failure. */
export async function callApi<Reply>(desktop: OpenDesktop, member: string, ...args: unknown[]) {
  const reply = await desktop.shell.evaluate<Reply & { ok?: boolean }>(
    `desktopAPI.${member}(...${JSON.stringify(args)})`,
  );
  if (reply?.ok === false) throw new Error(`${member}: ${JSON.stringify(reply)}`);
  return reply;
}

const button = ({ shell }: OpenDesktop, name: string | RegExp) =>
  shell.getByRole('button', { name, exact: true });

async function setUpModels(desktop: OpenDesktop, { keys, model }: Services): Promise<void> {
  const { shell } = desktop;
  await button(desktop, 'Settings').click();
  await button(desktop, /^Model Settings/i).click();
  await button(desktop, /^Log in with/).click();
  await shell.getByLabel('Phone number', { exact: true }).fill('13800000000');
  for (const [label, text] of Object.entries({
    'Characters in the image': CAPTCHA_ANSWER,
    Code: SMS_CODE,
  })) {
    await shell.getByLabel(label, { exact: true }).fill(text);
    await shell.getByLabel(label, { exact: true }).press('Enter');
  }
  await button(desktop, 'Save & Start').click();
  await say(shell, 'Who answers?');
  await shell.getByRole('log').getByText('Noted.').waitFor();
  const login = ['kivoagent', 'official-jwt'];
  keys.official = (await callApi<{ value: string }>(desktop, 'safeDecryptLoad', ...login)).value;

  await button(desktop, 'Settings').click();
  await button(desktop, /^Model Settings/i).click();
  await shell.getByRole('tab', { name: 'API Connection' }).click();
  await shell.getByLabel('Base URL').fill(`${model.url}/chat/completions`);
  await shell.getByLabel('API Key').last().fill(keys.model);
  await shell.getByRole('combobox', { name: /^Model/ }).click();
  await shell.getByRole('option', { name: 'scripted-model' }).click();
  await button(desktop, 'Save & Start').click();
}

async function makeApps(desktop: OpenDesktop, { turns }: Services, whileBuilding: () => void) {
  const { shell } = desktop;
  const manifest = { schema_version: 2, id: CHAT_APP, version: '1.0.0', name: 'Tally' };
  const files = {
    'manifest.json': JSON.stringify({ ...manifest, entry: 'index.html', capabilities: ['ui'] }),
    'index.html': counterPage(),
  };
  const writes = Object.entries(files).map(([file, content]) => ({
    name: 'write_file',
    input: { path: join('apps', CHAT_APP, file), content },
  }));
  turns.push(
    { tools: writes },
    { text: `Done. <!--KIVO_APP_READY:{"appId":"${CHAT_APP}","op":"create"}-->` },
    // Nothing has tried what the app is for, so the agent is asked about it.
    { text: 'It is meant like this.' },
  );
  await say(shell, 'Make me a tally');
  await shell.locator(`[data-app="${CHAT_APP}"][aria-current]`).waitFor();
  await waitFor(desktop.program, () => turns.length === 0, 'the question about the tally');

  const [write, end] = writePage(counterPage()) as [ModelTurn, ModelTurn];
  const held = Promise.withResolvers<ModelTurn>();
  turns.push(write, held.promise);
  await button(desktop, 'Create App').click();
  await shell.getByRole('textbox', { name: 'Describe your app' }).fill('Make a counter');
  await shell.keyboard.press('Enter');
  const builder = shell.locator('iframe[title="App builder chat"]:visible').contentFrame();
  await builder.getByRole('button', { name: /Create it/ }).click();
  await waitFor(desktop.program, () => turns.length === 0, "the builder's last request");
  whileBuilding();
  held.resolve(end);
  await shell.getByRole('tab', { name: 'Branch', selected: true }).waitFor();
}

/** An app with data of every kind, a secret, grants and schedules. */
async function keepDiary(desktop: OpenDesktop, { keys, turns }: Services): Promise<void> {
  const capabilities = ['storage', 'database', 'auth', 'notification', 'serial'];
  await installApp(desktop, {
    manifest: {
      id: DIARY_APP,
      name: 'Diary',
      capabilities: [...capabilities, 'background:wake', 'agent_push', 'kivoagent_invoke'],
      exports: [{ name: 'add', kind: 'write', mcp_instruction: 'Adds an entry.' }],
    },
    files: {
      'handlers.json': JSON.stringify({
        format_version: 2,
        tools: [{ tool_name: 'add', description: 'Adds an entry.' }],
        wake: { triggers: [{ type: 'schedule', intervalSec: 3600 }] },
      }),
      'index.html': `<h1>Diary</h1><script>
        addEventListener('kivo:agent:invoke-tool', ({ detail }) => detail.resolve('added'));
      </script>`,
    },
  });
  turns.push({ tools: [{ name: 'diary__add', input: {} }] }, { text: 'Entry added.' });
  await button(desktop, 'KivoAgent Chat').click();
  await say(desktop.shell, 'Add an entry');
  await button(desktop, 'Always allow').click();
  await desktop.shell.getByText('Entry added.').waitFor();

  const page = await openApp(desktop, DIARY_APP);
  await desktop.answer('message-box', { button: 0 }); // Allows the schedule.
  const replies = await page.evaluate<{ __error?: string; ok?: boolean }[]>(`(async () => [
    await kivostrell.invoke('storage.set', { key: 'note', value: (localStorage.note = 'kept') }),
    await kivostrell.invoke('db.exec', { sql: 'CREATE TABLE kept (x)' }),
    await kivostrell.invoke('auth.setSecret', { key: 'token', value: '${keys.app}' }),
    await kivostrell.agent.upsertDomainSeed({ inline: 'Moods' }),
    await kivostrell.agent.schedule({
      prompt: 'Write today up', responseMode: 'kivoapp_push', fireAt: new Date(Date.now() + 864e5).toISOString(),
    }),
  ])()`);
  const failure = replies.find((reply) => reply.__error || reply.ok === false);
  if (failure) throw new Error(JSON.stringify(failure));
  await answerPrompts(desktop, 'always');
  await page.evaluate('navigator.serial.requestPort().then(() => {})');
  await callApi(desktop, 'appPermissionsSet', DIARY_APP, 'notification', false);
}

async function joinMarketplace(desktop: OpenDesktop, { keys, market }: Services): Promise<void> {
  keys.marketplace = await market.signIn('ada');
  await callApi(desktop, 'marketplaceSetConfig', { bearer_token: keys.marketplace });
  await callApi(desktop, 'marketplaceInstall', await market.publish(await market.signIn('eve')));
  await callApi(desktop, 'marketplaceSavePublishRecord', CHAT_APP, '1.0.0');
}

async function connectBots(desktop: OpenDesktop, { feishu, wechat }: Services): Promise<void> {
  const { appId, appSecret } = FEISHU_BOT;
  const bot = { accountId: 'default', appId, appSecret, domain: 'feishu' };
  await callApi(desktop, 'feishu.secretWrite', 'app-secret', appSecret);
  await callApi(desktop, 'feishu.start', bot);
  feishu.deliver({ text: 'Hello' });

  wechat.qr = { status: 'confirmed' };
  await callApi(desktop, 'wechat.qrPoll', await callApi(desktop, 'wechat.qrBegin'));
  await callApi(desktop, 'wechat.start');
  wechat.deliver('Hello');
  const haveAnswered = () => [feishu, wechat].every((one) => `${one.shown()}`.includes('Noted.'));
  await waitFor(desktop.program, haveAnswered, "the bots' answers");
}
