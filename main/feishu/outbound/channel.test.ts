import { mkdirSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { registerOutboundChannel, sendOutbound } from '@kivostrell/kivoagent/outbound';
import type { ResolvedSendRequest } from '@kivostrell/kivoagent/types';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type FakeFeishu, FEISHU_BOT, useFeishu } from '../../../testing/services/feishu.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { makeLarkClient } from '../lark/client.ts';
import { createChannelBindingStore } from './binding-store.ts';
import { FeishuOutboundChannel } from './channel.ts';

const sender = { appId: 'app.a', platformUserId: 'ou_user', appName: '[A](x)<at>' };
const target = { chatId: 'oc_team' };
const push: ResolvedSendRequest = {
  sender,
  target,
  payload: { text: 'News' },
  source: 'llm_tool',
  dedupeKey: 'key',
};

let feishu: FakeFeishu;
let folder: string;
let file: string;
let channel: FeishuOutboundChannel;

const openChannel = () =>
  new FeishuOutboundChannel({
    getClient: () => makeLarkClient(FEISHU_BOT),
    bindingStore: createChannelBindingStore(file),
    resolveBlobRef: (name) => join(folder, name),
  });

async function sendCard() {
  await channel.sendBindingConfirmation(target, sender);
  const { elements } = JSON.parse(feishu.shown('oc_team').at(-1) ?? '');
  expect(elements[0].text.content).toMatch(/^\*\*A \(x\) at\*\* wants to send messages/);
  const { value } = elements[2].actions[0];
  return { action: { value }, operator: { open_id: 'ou_clicker' }, open_chat_id: 'oc_team' };
}

beforeEach(async () => {
  folder = await useTemporaryUserData();
  file = join(folder, 'bindings.json');
  feishu = await useFeishu();
  channel = openChannel();
});

test('only one fresh click in the card’s own chat lets that app push there', async () => {
  const refused = { error: { code: 'UNAUTHORIZED_CHANNEL', retriable: false } };
  const expired = await sendCard();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 });
  onTestFinished(() => void vi.useRealTimers());
  const click = await sendCard();
  const { value } = click.action;
  for (const bad of [
    null,
    expired,
    { ...click, open_chat_id: 'oc_other' },
    { ...click, operator: {} },
    { ...click, action: { value: { ...value, nonce: 'guessed' } } },
    { ...click, action: { value: { ...value, action: 'other' } } },
  ]) {
    expect(await channel.finalizeBindingFromCardAction(bad), JSON.stringify(bad)).toBe(false);
  }
  expect(await channel.send(push)).toMatchObject(refused);

  const forged = JSON.stringify({ ...value, appId: 'app.b', platformUserId: 'ou_forged' });
  const twice = [{ ...click, action: { value: forged } }, click];
  const accepted = twice.map((event) => channel.finalizeBindingFromCardAction(event));
  expect(await Promise.all(accepted)).toEqual([true, false]);
  expect(await createChannelBindingStore(file).list()).toMatchObject([
    { key: { appId: 'app.a', platformUserId: 'ou_clicker', chatId: 'oc_team' }, scope: 'push' },
  ]);
  expect(await openChannel().send(push)).toMatchObject({ ok: true });
  for (const other of [{ sender: { ...sender, appId: 'app.b' } }, { target: { chatId: 'oc_b' } }]) {
    expect(await channel.send({ ...push, ...other })).toMatchObject(refused);
  }
  await channel.revokeApp('app.a');
  expect(await openChannel().send(push)).toMatchObject(refused);
});

test('an unreadable binding file blocks pushes and writes until it can be read; a corrupt one is empty', async () => {
  mkdirSync(file);
  expect(await channel.send(push)).toMatchObject({
    error: { code: 'SEND_FAILED', retriable: true, retryAfterMs: 2000 },
  });
  await expect(channel.finalizeBindingFromCardAction(await sendCard())).rejects.toMatchObject({
    syscall: 'read',
  });
  rmdirSync(file);
  writeFileSync(file, '{ torn');
  expect(await channel.send(push)).toMatchObject({ error: { code: 'UNAUTHORIZED_CHANNEL' } });
});

test('a reply is sent whole or not at all, and a retry repeats none of its messages', async () => {
  const payload = { text: 'News', attachments: [{ blobRef: 'a.txt' }] };
  const reply = { ...push, source: 'reply', payload, dedupeKey: 'k'.repeat(80) } as const;
  expect(await channel.send(reply)).toMatchObject({ error: { code: 'UPLOAD_FAILED' } });
  expect(await channel.send({ ...reply, payload: {} })).toMatchObject({
    error: { category: 'invalid_request_error' },
  });
  expect(feishu.messages).toEqual([]);

  writeFileSync(join(folder, 'a.txt'), 'a');
  for (const _attempt of [1, 2]) expect(await channel.send(reply)).toMatchObject({ ok: true });
  expect(feishu.shown('oc_team')).toEqual(['News', 'a.txt']);
  expect(feishu.messages.map(({ uuid }) => uuid?.length)).toEqual([40, 40]);
});

test('the engine retries a passing failure under one id, and hands back a long rate limit', async () => {
  registerOutboundChannel(channel);
  const send = () => sendOutbound('feishu', { ...push, source: 'reply', idempotencyKey: 'one' });
  feishu.stub(/im.v1.messages/, { code: 1, msg: 'busy' }, { status: 500, times: 1 });
  expect(await send()).toMatchObject({ ok: true });
  const ids = feishu.requests.flatMap(({ body }) => body.uuid ?? []);
  expect(ids).toEqual([expect.stringMatching(/^[\w-]{43}$/), ids[0]]);
  feishu.stub(/im.v1.messages/, { msg: 'too fast' }, { status: 429 });
  expect(await send()).toMatchObject({
    error: { code: 'RATE_LIMIT_GLOBAL', retryAfterMs: 60_000 },
  });
});
