// A fake of the WeChat bot API: QR login, long poll, sending, and encrypted media both ways.
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import { onTestFinished, vi } from 'vitest';
import { serveOnLoopback } from './serve.ts';

export const WECHAT_TOKEN = 'token-of-the-fake-wechat-bot';
export const WECHAT_OWNER = 'owner@im.wechat';

const MAX_TEXT_BYTES = 4000;
/** Real ids are too large for a JavaScript number. */
const FIRST_ID = 7_400_000_000_000_000_000n;

// biome-ignore lint/suspicious/noExplicitAny: tests look into the items of several types
type Body = any;

export type FakeWechat = Awaited<ReturnType<typeof startWechat>>;

/** A fake for this test, which the code in the test's own process talks to. */
export async function useWechat(): Promise<FakeWechat> {
  const fake = await startWechat();
  for (const [name, value] of Object.entries(fake.env)) vi.stubEnv(name, value);
  onTestFinished(async () => void (await fake.close()));
  return fake;
}

export async function startWechat() {
  /** As JSON texts. The sync buffer is a position in this list. */
  const updates: string[] = [];
  /** The `msg` of each send request. */
  const sent: Body[] = [];
  const media = new Map<string, Buffer>();
  const failures: { endpoint: string; times: number }[] = [];
  let change = Promise.withResolvers<void>();
  let logins = 0;
  let token: string | undefined;

  function wakePolls(): void {
    change.resolve();
    change = Promise.withResolvers();
  }

  function refusalOf(request: Request, endpoint: string): Response | undefined {
    if (request.headers.get('authorization') !== `Bearer ${token}`) {
      return Response.json({ ret: 0, errcode: -14, errmsg: 'session timeout' });
    }
    const failure = failures.find((one) => one.endpoint === endpoint && one.times > 0);
    if (!failure) return undefined;
    failure.times--;
    return Response.json({ ret: -1, errmsg: 'system busy' });
  }

  const app = new Hono();
  app.get('/ilink/bot/get_bot_qrcode', (c) =>
    c.json({ qrcode: 'code/1', qrcode_img_content: `${server.url}/scan/1` }),
  );
  app.get('/ilink/bot/get_qrcode_status', (c) => {
    if (c.req.query('qrcode') !== 'code/1') return c.json({ status: 'expired' });
    if (fake.qr.status !== 'confirmed') return c.json(fake.qr);
    token = `${WECHAT_TOKEN}-${++logins}`;
    wakePolls();
    const login = { bot_token: token, ilink_bot_id: 'bot@im.bot', ilink_user_id: WECHAT_OWNER };
    return c.json({ ...login, ...fake.qr });
  });
  app.post('/ilink/bot/getupdates', async (c) => {
    const position = Number((await c.req.json()).get_updates_buf);
    while (!c.req.raw.signal.aborted) {
      const refusal = refusalOf(c.req.raw, 'getupdates');
      if (refusal) return refusal;
      if (position < updates.length) break;
      await change.promise;
    }
    return c.body(`{"msgs":[${updates.slice(position)}],"get_updates_buf":"${updates.length}"}`);
  });
  app.post('/ilink/bot/sendmessage', async (c) => {
    const refusal = refusalOf(c.req.raw, 'sendmessage');
    if (refusal) return refusal;
    const { msg } = await c.req.json();
    if (Buffer.byteLength(msg.item_list[0].text_item?.text ?? '') > MAX_TEXT_BYTES) {
      return c.json({ ret: -2, errmsg: 'text too long' });
    }
    sent.push(msg);
    return c.json({});
  });
  app.post(
    '/ilink/bot/getuploadurl',
    (c) => refusalOf(c.req.raw, 'getuploadurl') ?? c.json({ upload_param: randomUUID() }),
  );
  app.post('/cdn/upload', async (c) => {
    const name = randomUUID();
    media.set(name, Buffer.from(await c.req.arrayBuffer()));
    return c.body(null, 200, { 'x-encrypted-param': name });
  });
  app.get('/cdn/download', (c) => {
    const content = media.get(c.req.query('encrypted_query_param') ?? '');
    return content ? c.body(new Uint8Array(content)) : c.notFound();
  });

  function show({ item_list: [item] }: Body): string {
    if (item.text_item) return item.text_item.text;
    const { media: link, file_name = 'image' } = item.file_item ?? item.image_item;
    const decipher = createDecipheriv('aes-128-ecb', Buffer.from(atob(link.aes_key), 'hex'), null);
    const start = decipher.update(media.get(link.encrypt_query_param) ?? Buffer.of());
    return `${file_name}: ${Buffer.concat([start, decipher.final()])}`;
  }

  const server = await serveOnLoopback(app.fetch);
  const fake = {
    /** Points the program at this fake. */
    env: { KIVOSTRELL_WECHAT_API: server.url, KIVOSTRELL_WECHAT_CDN: `${server.url}/cdn` },
    /** The answer to a QR status request. A confirmation issues a token and expires the last one. */
    qr: { status: 'wait' } as { status: string; [field: string]: unknown },
    sent,
    /** What the bot has sent: texts, and files as "name: content". */
    shown: () => sent.map(show),
    /** Delivers a text or an item to the bot. Returns a function that delivers it again. */
    deliver(content: string | object, sender = WECHAT_OWNER) {
      const item =
        typeof content === 'string' ? { type: 1, text_item: { text: content } } : content;
      const number = updates.length;
      const fields = {
        from_user_id: sender,
        context_token: `context-${number}`,
        item_list: [item],
      };
      const json = `{"message_id":${FIRST_ID + BigInt(number)},${JSON.stringify(fields).slice(1)}`;
      const push = () => {
        updates.push(json);
        wakePolls();
      };
      push();
      return push;
    },
    /** Stores a file as the phone would, and returns the `media` of its item. */
    storeMedia(content: string | Buffer) {
      const [name, key] = [randomUUID(), randomBytes(16)];
      const cipher = createCipheriv('aes-128-ecb', key, null);
      media.set(name, Buffer.concat([cipher.update(content), cipher.final()]));
      return { encrypt_query_param: name, aes_key: key.toString('base64') };
    },
    /** Refuses the next requests, and any poll that is waiting. */
    fail(endpoint: 'getupdates' | 'sendmessage' | 'getuploadurl', times = 1) {
      failures.push({ endpoint, times });
      wakePolls();
    },
    expireLogin() {
      token = undefined;
      wakePolls();
    },
    close: server.close,
  };
  return fake;
}
