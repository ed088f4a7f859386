// The connector and the QR registration, with a saved bot that is not running.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  type FakeFeishu,
  FEISHU_BOT,
  FEISHU_TOKEN,
  useFeishu,
} from '../../../testing/services/feishu.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { resolveAppDir } from '../../app-home/app-paths.ts';
import {
  addFramedPage,
  closeFrame,
  type FramedPage,
  openFrame,
} from '../../app-views/framed-pages.ts';
import type { Caller } from '../../ipc/registry.ts';
import { deleteFeishuSecret, writeFeishuConfig, writeFeishuSecret } from '../config.ts';
import { getFeishuSupervisor } from '../current-bot.ts';
import * as connector from './operations.ts';

let feishu: FakeFeishu;
beforeEach(async () => {
  vi.stubEnv('HOME', await useTemporaryUserData());
  feishu = await useFeishu();
  writeFeishuConfig({ ...FEISHU_BOT, enabled: false });
  writeFeishuSecret('app-secret', FEISHU_BOT.appSecret);
});

const apiRequests = () => feishu.requests.filter(({ url }) => !url.includes('/auth/'));
const urls = () => apiRequests().map(({ url }) => url.replace('/open-apis/', ''));

test('the proxy passes reads of team data, and nothing that writes or leaves its paths', async () => {
  const tasks = '/open-apis/task/v2/tasks';
  const refused: [method: string, path: string, code: string][] = [
    ['DELETE', tasks, 'METHOD_NOT_ALLOWED'],
    ['post', tasks, 'METHOD_NOT_ALLOWED'],
    ['POST', '/open-apis/contact/v3/users', 'METHOD_NOT_ALLOWED'],
    ['GET', '/open-apis/im/v1/messages', 'PATH_NOT_ALLOWED'],
    ['GET', '/open-apis/contact/v3/users_export', 'PATH_NOT_ALLOWED'],
    ['GET', 'https://evil.example/open-apis/task/v2/tasks', 'INVALID_PATH'],
  ];
  for (const up of ['../', '%2e%2E/', '.\t./', '..\\', '.%2f', '?', '#']) {
    refused.push(['GET', `${tasks}/${up.repeat(3)}im/v1/messages`, 'INVALID_PATH']);
  }
  for (const [method, path, code] of refused) {
    const reply = await connector.feishuConnectorOpenapiRequest({ method, path });
    expect(reply, path).toMatchObject({ ok: false, code });
  }
  expect(feishu.requests).toEqual([]);

  feishu.stub(/okr|freebusy/, { code: 0, data: { items: [1] } });
  const query = { okr_ids: ['a1', 'b 2'], offset: 0, none: null };
  expect(
    await connector.feishuConnectorOpenapiRequest({
      path: '/open-apis/okr/v1/okrs/batch_get',
      query,
    }),
  ).toEqual({ ok: true, activeCredentialSource: 'persisted', feishuCode: 0, data: { items: [1] } });
  const path = '/open-apis/calendar/v4/freebusy/list';
  await connector.feishuConnectorOpenapiRequest({ method: 'POST', path, body: { user_id: 'u' } });
  expect(apiRequests()).toMatchObject([
    { url: '/open-apis/okr/v1/okrs/batch_get?okr_ids=a1&okr_ids=b%202&offset=0' },
    { method: 'POST', url: path, body: { user_id: 'u' } },
  ]);
});

test('probes tell a missing input from a refusal', async () => {
  feishu.stub(/okr|contact/, { code: 0, data: { items: [1] } });
  const capabilities = [
    'okr.read',
    'nonsense',
    'calendar.read',
    'contact.user.read',
    'bitable.read',
  ];
  const reply = await connector.probeFeishuConnectorCapabilities({ capabilities, open_id: 'ou_a' });
  expect(reply).toMatchObject({
    unknownIds: ['nonsense'],
    capabilities: [
      { ok: true, status: 'available', itemCount: 1 },
      { ok: false, status: 'failed', code: 'REQUEST_FAILED' },
      { status: 'available' },
      { status: 'needs_input', code: 'MISSING_INPUT' },
    ],
  });
  expect(urls()).toEqual([
    'okr/v1/periods?page_size=1',
    'calendar/v4/calendars',
    'contact/v3/users/ou_a?user_id_type=open_id',
  ]);
});

test('messages and lists reach the platform in its own form, with ids as one path segment', async () => {
  const sent = await connector.sendFeishuConnectorMessage({
    targetId: 'ou_a',
    text: 'hi',
    idempotencyKey: 'k',
  });
  expect(sent).toMatchObject({ ok: true, receiveIdType: 'open_id', messageId: 'om_sent_1' });
  await connector.sendFeishuConnectorMessage({ targetId: 'oc_a', text: 'unused', card: { a: 1 } });
  expect(apiRequests().map(({ body }) => body)).toEqual([
    {
      receive_id: 'ou_a',
      msg_type: 'post',
      uuid: 'k',
      content: '{"zh_cn":{"title":"","content":[[{"tag":"md","text":"hi"}]]}}',
    },
    { receive_id: 'oc_a', msg_type: 'interactive', content: '{"a":1}' },
  ]);
  await connector.listFeishuConnectorChats({ pageSize: 500 });
  await connector.listFeishuConnectorChatMembers({ chatId: '../messages?', pageSize: -5 });
  expect(await connector.listFeishuConnectorChatMembers({ chatId: '..' })).toMatchObject({
    ok: false,
  });
  expect(await connector.sendFeishuConnectorMessageToOwner({ text: 'hi' })).toMatchObject({
    code: 'NOT_CONNECTED',
  });
  expect(urls().slice(2)).toEqual([
    'im/v1/chats?page_size=100',
    'im/v1/chats/..%2Fmessages%3F/members?member_id_type=open_id&page_size=1',
  ]);
});

test('contacts are found exactly by address, or by filtering the list in full pages', async () => {
  feishu.stub(/batch_get_id/, { data: { user_list: [{ user_id: 'ou_a' }] } }, { times: 1 });
  feishu.stub(/batch_get_id/, { data: { user_list: [{ email: 'unknown@example.com' }] } });
  feishu.stub(/users\/ou_a/, { data: { user: { open_id: 'ou_a', name: 'Alice' } } });
  feishu.stub(/page_token=2/, { data: { items: [{ name: 'Alice' }, { name: 'Malice' }] } });
  feishu.stub(/users\?/, { data: { items: [{ name: 'Bob' }], page_token: '2' } });
  const user = await connector.getFeishuConnectorUser({ email: 'a@example.com' });
  expect(user).toMatchObject({ ok: true, user: { openId: 'ou_a', name: 'Alice' } });
  const nobody = await connector.searchFeishuConnectorUsers({ email: 'unknown@example.com' });
  expect(nobody).toMatchObject({ users: [], queryMode: 'exact_identifier' });
  const found = await connector.searchFeishuConnectorUsers({ query: 'alice', limit: 1 });
  expect(found).toMatchObject({ users: [{ name: 'Alice' }], hasMore: true });
  expect(urls().slice(-2)).toEqual([
    'contact/v3/users?page_size=1',
    'contact/v3/users?page_size=50&page_token=2',
  ]);
});

test('scopes and diagnostics report the platform’s answers, and never a secret', async () => {
  const apply = connector.applyFeishuConnectorPermissionApproval;
  const diagnose = () => connector.getFeishuConnectorDiagnostics({});
  feishu.stub(/apply/, { code: 212004, msg: 'waiting' }, { status: 400, times: 1 });
  feishu.stub(/apply/, { code: 7 });
  feishu.stub(/scopes/, { data: { scopes: [{ grant_status: 1 }, { grant_status: 2 }, {}] } });
  const replies = [
    await connector.getFeishuConnectorPermissionStatus(),
    await apply(),
    await apply(),
    await diagnose(),
  ];
  writeFeishuSecret('app-secret', `${FEISHU_BOT.appSecret}-revoked`);
  replies.push(await diagnose());
  deleteFeishuSecret('app-secret');
  replies.push(await diagnose(), await apply());
  expect(replies).toMatchObject([
    { authorizedCount: 1, unauthorizedCount: 1, unknownCount: 1 },
    { ok: true, status: 'duplicate', code: 212004, rawMessage: 'waiting' },
    { ok: false, status: 'failed', error: 'The administrator could not be asked.' },
    { bot: { bot_open_id: 'ou_bot' }, chatMembers: { ok: true, chatId: 'oc_team' } },
    { bot: { ok: false, error: 'botInfo: app secret invalid (code 10014)' } },
    { activeCredentialSource: 'none', binding: { bound: false }, bot: { error: 'not probed' } },
    { status: 'not_bound' },
  ]);
  expect(JSON.stringify(replies)).not.toMatch(
    new RegExp(`${FEISHU_BOT.appSecret}|${FEISHU_TOKEN}`),
  );
});

test('a QR registration follows the service’s answers, and keeps the new secret from the app', async () => {
  deleteFeishuSecret('app-secret');
  expect(await connector.beginFeishuConnectorQr({ domain: 'lark' })).toMatchObject({
    verificationUriComplete: expect.stringContaining('&from=onboard'),
    domain: 'lark',
    pollDomain: 'feishu',
  });
  const credentials = { client_id: 'a', client_secret: 'b' };
  const cases: [answer: object, result: object][] = [
    [{ error: 'authorization_pending' }, { status: 'pending', intervalSec: 5 }],
    [{ error: 'slow_down' }, { status: 'pending', intervalSec: 10 }],
    [
      { ...credentials, user_info: { tenant_brand: 'lark' } },
      { status: 'pending', domain: 'lark', pollDomain: 'lark' },
    ],
    [{ error: 'access_denied' }, { ok: false, status: 'denied' }],
    [{ error: 'expired_token' }, { ok: false, status: 'expired' }],
    [
      { error: 'other', error_description: 'Why' },
      { status: 'error', error: 'Why' },
    ],
  ];
  const poll = () => connector.pollFeishuConnectorQr({ deviceCode: 'device-1' }, async () => true);
  for (const [answer, result] of cases) {
    feishu.stub(/registration/, answer, { status: 'error' in answer ? 400 : 200, times: 1 });
    expect(await poll()).toMatchObject(result);
  }
  feishu.scannedBy = 'ou_a';
  const success = await poll();
  expect(success).toMatchObject({
    persisted: true,
    openId: 'ou_a',
    binding: { bound: true, config: { enabled: true } },
  });
  expect(JSON.stringify(success)).not.toContain(FEISHU_BOT.appSecret);
});

test('an app in a frame hears of the bot’s status if it declares the connector', async () => {
  const heard: unknown[] = [];
  const shell = { kind: 'shell', isAlive: () => true } as Caller;
  for (const [appId, capability] of [
    ['app.local.team', 'connector.feishu.im'],
    ['app.local.other', 'storage'],
  ] as const) {
    const folder = resolveAppDir(appId);
    mkdirSync(folder, { recursive: true });
    const manifest = { id: appId, schema_version: 2, capabilities: [capability] };
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
    openFrame(shell, appId);
    const send = (channel: string, status: unknown) => heard.push([appId, channel, status]) > 0;
    addFramedPage({ appId, send, onGone: () => () => {} } as unknown as FramedPage);
    onTestFinished(() => closeFrame(appId));
  }
  await getFeishuSupervisor().stop();
  expect(heard).toEqual([['app.local.team', 'feishu:status', { state: 'stopped' }]]);
});
