import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { createCardChannelFromSend, type LarkSendFn } from '@kivostrell/feishu-bridge';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type FakeFeishu, FEISHU_BOT, useFeishu } from '../../../testing/services/feishu.ts';
import { useTemporaryUserData } from '../../../testing/user-data.ts';
import { mapFeishuErrorToSendError } from './send-errors.ts';
import { createLarkSender } from './sender.ts';

const ctx = { chatId: 'oc_direct' };
const RATE_LIMITED = [{ code: 230020, msg: 'too fast' }, { status: 429 }] as const;
let feishu: FakeFeishu;
let send: LarkSendFn;
beforeEach(async () => {
  // Whether the bot is switched on is read there.
  await useTemporaryUserData();
  feishu = await useFeishu();
  ({ send } = createLarkSender(FEISHU_BOT, { globalMs: 1, chatMs: 1, uploadMs: 1, sendMs: 1 }));
});

async function reply(text: string, phase: 'final' | 'cancel' = 'final') {
  void send({ ctx, messageId: 'm', phase: 'placeholder' });
  void send({ ctx, messageId: 'm', phase: 'edit', text: 'Half' });
  await send({ ctx, messageId: 'm', phase, text, final: true });
}

test('a reply is one message that is edited in place, cancelled, or recalled when silent', async () => {
  await reply('Whole');
  await reply('', 'cancel');
  await reply(' ');
  expect(feishu.messages).toMatchObject([
    { versions: ['Working…', 'Half', 'Whole'], isRecalled: false },
    { versions: ['Working…', 'Half', 'Cancelled'], isRecalled: false },
    { versions: ['Working…', 'Half'], isRecalled: true },
  ]);
});

test('a placeholder whose confirmation is lost still becomes the answer, or goes if there is none', async () => {
  feishu.stub(/^POST .*messages/, {}, { status: 504, times: 1, losesReply: true });
  await reply('Whole');
  for (const text of ['Brief', '']) {
    feishu.stub(/^POST .*messages/, {}, { status: 504, times: 1, losesReply: true });
    void send({ ctx, messageId: 'n', phase: 'placeholder' });
    await send({ ctx, messageId: 'n', phase: 'final', text, final: true });
  }
  expect(feishu.shown()).toEqual(['Whole', 'Brief']);
});

test('sends without a phase are buffered per thread until their final one', async () => {
  const a = { ...ctx, rootId: 'om_a' };
  const b = { ...ctx, rootId: 'om_b' };
  await send({ ctx: a, text: 'A1 ' });
  await send({ ctx: b, text: 'B1 ' });
  await send({ ctx, final: true });
  expect(feishu.requests).toEqual([]);
  await send({ ctx: b, text: 'B2', final: true });
  await send({ ctx: a, text: 'A2', final: true });
  await send({ ctx: a, text: 'A3', final: true });
  expect(feishu.shown()).toEqual(['B1 B2', 'A1 A2', 'A3']);
  expect(feishu.requests.at(-1)?.body.thread_id).toBe('om_a');
});

test('files follow the text, and one that fails is reported without stopping the others', async () => {
  const folder = await useTemporaryUserData();
  const [image, missing, table] = ['a.PNG', 'gone.txt', 'Q4 报告.csv'].map((name) =>
    join(folder, name),
  );
  for (const path of [image, table]) writeFileSync(path ?? '', 'bytes');
  const marker = `<!--KIVOAGENT_FILE:${JSON.stringify({ filePath: image, fileName: 'a.pdf' })}-->`;
  await reply(`${marker}\nfile: ${missing}\nfile: ${table}`);
  expect(feishu.messages.map(({ type, versions }) => [type, versions.at(-1)])).toEqual([
    ['post', '(see the attachment)'],
    ['image', 'a.PNG'],
    ['text', `[File not sent: gone.txt]\n${missing}\nfile not found: ${missing}`],
    ['file', 'Q4 报告.csv'],
  ]);
  expect([...feishu.uploads.values()].map(({ content }) => content)).toEqual(['bytes', 'bytes']);
  expect(feishu.requests.at(-2)?.body.file_type).toBe('xls');
});

test('a refused final edit is posted anew, even through a rate limit, and the half is recalled', async () => {
  await send({ ctx, messageId: 'm', phase: 'edit', text: 'Half' });
  feishu.stub(/^PUT/, { code: 230072, msg: 'edit limit' });
  // An outage of a minute or so costs this many attempts.
  feishu.stub(/^POST .*messages/, RATE_LIMITED[0], { ...RATE_LIMITED[1], times: 4 });
  await send({ ctx, messageId: 'm', phase: 'final', text: 'Whole', final: true });
  expect(feishu.shown()).toEqual(['Whole']);

  feishu.stub(/^POST .*messages/, ...RATE_LIMITED);
  await expect(reply('Lost')).resolves.toBeUndefined();
});

test('an answer waits for as long as the network is gone', async () => {
  let failures = 0;
  const deadEnd = createServer((socket) => {
    failures++;
    socket.destroy();
  });
  deadEnd.listen(0, '127.0.0.1');
  await once(deadEnd, 'listening');
  onTestFinished(() => void deadEnd.close());
  await send({ ctx, messageId: 'm', phase: 'edit', text: 'Half' });
  const { port } = deadEnd.address() as AddressInfo;
  vi.stubEnv('KIVOSTRELL_FEISHU_API', `http://127.0.0.1:${port}`);
  const sent = send({ ctx, messageId: 'm', phase: 'final', text: 'Whole', final: true });
  await expect.poll(() => failures).toBeGreaterThan(6);
  vi.stubEnv('KIVOSTRELL_FEISHU_API', feishu.env.KIVOSTRELL_FEISHU_API);
  await sent;
  expect(feishu.shown()).toEqual(['Whole']);
});

test('a long answer arrives whole, in posts that fit and that keep their code blocks closed', async () => {
  const code = Array.from({ length: 3000 }, (_, index) => `say("第 ${index} 行");`).join('\n');
  const emoji = '😀'.repeat(9000);
  await reply(`\`\`\`js\n${code}\n\`\`\`\n${emoji}`);
  const posts = feishu.shown() as string[];
  for (const post of posts) {
    expect(post.isWellFormed()).toBe(true);
    expect((post.match(/^```/gm) ?? []).length % 2).toBe(0);
  }
  const withoutLayout = (text: string) => text.replace(/```(js)?|\n/g, '');
  expect(withoutLayout(posts.join('\n'))).toBe(withoutLayout(code + emoji));
});

test('an answer that streams for an hour leaves an edit for its final text', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const phases: unknown[] = [];
  const channel = createCardChannelFromSend(async ({ phase }) => void phases.push(phase));
  const cardId = channel.postPlaceholder(ctx);
  for (let second = 0; second < 3600; second++) {
    channel.editCard(cardId, `${second}`);
    await vi.advanceTimersByTimeAsync(1000);
  }
  await channel.finalizeCard(cardId, 'Done');
  expect(phases).toEqual(['placeholder', ...Array(15).fill('edit'), 'final']);
});

test('platform failures map to send errors, with a floor only where a retry can help', () => {
  const cases: [error: unknown, code: string, retryAfterMs?: number][] = [
    [{ code: 99991672 }, 'PERMISSION_INSUFFICIENT'],
    [{ data: { code: 99991679 } }, 'PERMISSION_INSUFFICIENT'],
    [{ code: 'ERR_BAD_REQUEST', response: { data: { code: 99991677 } } }, 'UNAUTHORIZED_CHANNEL'],
    [{ code: 230011 }, 'TARGET_NOT_FOUND'],
    [{ code: 230020, status: 429 }, 'RATE_LIMIT_CHAT', 10_000],
    [{ response: { status: 429 } }, 'RATE_LIMIT_GLOBAL', 60_000],
    [{ code: 99991400 }, 'RATE_LIMIT_GLOBAL', 60_000],
    [new Error(''), 'SEND_FAILED', 2000],
    [null, 'SEND_FAILED', 2000],
  ];
  for (const [error, code, floor] of cases) {
    const mapped = mapFeishuErrorToSendError(error);
    expect([mapped.code, mapped.retriable, mapped.retryAfterMs]).toEqual([code, !!floor, floor]);
    expect(mapped.message).not.toBe('');
  }
  const backoff = { globalMs: 1, chatMs: 1, uploadMs: 0, sendMs: 1 };
  expect(mapFeishuErrorToSendError('disk', { phase: 'upload', backoff })).toEqual({
    code: 'UPLOAD_FAILED',
    category: 'server_error',
    retriable: true,
    message: 'disk',
  });
});
