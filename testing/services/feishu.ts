// A fake of the Feishu/Lark platform: its accounts service, its REST API, and the WebSocket on which
// it pushes events in the SDK's binary frames. It enforces the real limits on posts and edits.
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { Hono } from 'hono';
import { onTestFinished, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { decodeFrame, encodeFrame } from './feishu-frames.ts';
import { serveOnLoopback } from './serve.ts';

export const FEISHU_BOT = {
  accountId: 'default',
  appId: 'cli_0123456789abcdef',
  appSecret: 'secret-of-the-fake-bot',
  domain: 'feishu',
} as const;
export const FEISHU_TOKEN = 't-token-of-the-fake-tenant';
export const OWNER = 'ou_owner';

const MAX_EDITS = 20;
const MAX_POST_BYTES = 30 * 1024;

// biome-ignore lint/suspicious/noExplicitAny: tests look into the bodies of many endpoints
type Body = any;

interface FeishuRequest {
  method: string;
  /** With its query. */
  url: string;
  body: Body;
}

/** A message that the bot has sent. */
interface BotMessage {
  id: string;
  /** The chat or the user. */
  to: string;
  type: string;
  /** What it showed at first and after each edit: text, a file's name, or a card's JSON. */
  versions: string[];
  isRecalled: boolean;
  uuid?: string;
}

interface InboundMessage {
  text?: string;
  /** Defaults: the owner, in the direct chat `oc_direct`. */
  sender?: string;
  chatId?: string;
  /** Overrides fields of the event's `message`. */
  fields?: Record<string, unknown>;
}

interface Stub {
  /** Tested against "METHOD /path?query". */
  pattern: RegExp;
  reply: object;
  status: number;
  times: number;
  losesReply: boolean;
}

export type FakeFeishu = Awaited<ReturnType<typeof startFeishu>>;

/** A fake for this test, which the code in the test's own process talks to. */
export async function useFeishu(): Promise<FakeFeishu> {
  const fake = await startFeishu();
  for (const [name, value] of Object.entries(fake.env)) vi.stubEnv(name, value);
  onTestFinished(fake.close);
  return fake;
}

export async function startFeishu() {
  const requests: FeishuRequest[] = [];
  const messages: BotMessage[] = [];
  const uploads = new Map<string, { name: string; content: string }>();
  const stubs: Stub[] = [];
  /** Events that no client has confirmed yet. Each new connection gets them again. */
  const unconfirmed = new Map<string, Buffer>();

  const listening = new WeakSet<WebSocket>();
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(sockets, 'listening');
  sockets.on('connection', (socket) => {
    socket.on('message', (bytes: Buffer) => receiveFrame(socket, bytes));
    // The SDK misses frames that arrive together with the handshake, so wait for its first ping.
    socket.once('message', () => {
      listening.add(socket);
      for (const frame of unconfirmed.values()) socket.send(frame);
    });
  });

  function receiveFrame(socket: WebSocket, bytes: Buffer): void {
    const { type, message_id: id = '' } = decodeFrame(bytes).headers;
    if (type === 'ping')
      socket.send(encodeFrame('control', { type: 'pong' }, JSON.stringify(config)));
    else unconfirmed.delete(id);
  }

  function pushEvent(type: string, event: object): void {
    const id = randomUUID();
    const headers = { type: 'event', message_id: id, sum: '1', seq: '0', trace_id: id };
    const payload = { schema: '2.0', header: { event_id: id, event_type: type }, event };
    const frame = encodeFrame('data', headers, JSON.stringify(payload));
    unconfirmed.set(id, frame);
    for (const socket of sockets.clients) if (listening.has(socket)) socket.send(frame);
  }

  function show(type: string, json: string): string {
    const content = JSON.parse(json);
    if (type === 'post') return content.zh_cn.content[0][0].text;
    return content.text ?? uploads.get(content.file_key ?? content.image_key)?.name ?? json;
  }

  const config = { PingInterval: 120, ReconnectCount: -1, ReconnectInterval: 1, ReconnectNonce: 0 };
  const ok = (data: object = {}) => Response.json({ code: 0, msg: 'success', data });
  const refuse = (code: number, msg: string) => Response.json({ code, msg }, { status: 400 });
  const isBot = (id: string, secret: string) =>
    id === FEISHU_BOT.appId && secret === fake.appSecret;
  const isTooLong = (body: Body) => Buffer.byteLength(JSON.stringify(body)) > MAX_POST_BYTES;

  const app = new Hono<{ Variables: { body: Body } }>();
  app.use(async (c, next) => {
    const isJson = c.req.header('content-type')?.includes('json');
    const body = isJson ? JSON.parse((await c.req.text()) || '{}') : await c.req.parseBody();
    const { method, path } = c.req;
    const url = c.req.url.slice(new URL(c.req.url).origin.length);
    requests.push({ method, url, body });
    c.set('body', body);
    const needsToken = path.startsWith('/open-apis/') && !path.startsWith('/open-apis/auth/');
    if (needsToken && c.req.header('authorization') !== `Bearer ${FEISHU_TOKEN}`) {
      return refuse(99991663, 'Invalid access token');
    }
    const stub = stubs.find(({ pattern, times }) => times > 0 && pattern.test(`${method} ${url}`));
    if (!stub) return next();
    stub.times--;
    if (stub.losesReply) {
      await next();
      c.res = undefined;
    }
    return Response.json(await stub.reply, { status: stub.status });
  });

  app.post('/oauth/v1/app/registration', (c) => {
    const { action, device_code } = c.get('body');
    if (action === 'init') return c.json({ supported_auth_methods: ['client_secret'] });
    if (action === 'begin') {
      const address = `${server.url}/scan`;
      return c.json({
        device_code: 'device-1',
        user_code: 'ABCD-1234',
        verification_uri: address,
        verification_uri_complete: `${address}?user_code=ABCD-1234`,
        interval: 1,
        expires_in: 600,
      });
    }
    if (device_code !== 'device-1') return c.json({ error: 'expired_token' }, 400);
    if (!fake.scannedBy) return c.json({ error: 'authorization_pending' }, 400);
    const user_info = { open_id: fake.scannedBy, tenant_brand: 'feishu' };
    return c.json({ client_id: FEISHU_BOT.appId, client_secret: FEISHU_BOT.appSecret, user_info });
  });
  app.post('/callback/ws/endpoint', (c) => {
    const { AppID, AppSecret } = c.get('body');
    if (!isBot(AppID, AppSecret)) {
      return c.json({ code: 1000040345, msg: 'app_id or app_secret is invalid', data: {} });
    }
    const { port } = sockets.address() as AddressInfo;
    return ok({
      URL: `ws://127.0.0.1:${port}/?a=1&device_id=1&service_id=1`,
      ClientConfig: config,
    });
  });
  app.post('/open-apis/auth/v3/tenant_access_token/internal', (c) => {
    const { app_id, app_secret } = c.get('body');
    if (!isBot(app_id, app_secret)) return refuse(10014, 'app secret invalid');
    return c.json({ code: 0, tenant_access_token: FEISHU_TOKEN, expire: 7200 });
  });
  app.get('/open-apis/application/v6/applications/:id', () =>
    ok({ app: { owner: { type: 2, owner_id: OWNER } } }),
  );
  app.get('/open-apis/bot/v3/info', (c) =>
    c.json({ code: 0, bot: { open_id: 'ou_bot', app_name: 'Helper' } }),
  );
  app.get('/open-apis/im/v1/chats', () => ok({ items: [{ chat_id: 'oc_team', name: 'Team' }] }));
  app.get('/open-apis/im/v1/chats/:id/members', () =>
    ok({
      items: [
        { member_id: OWNER, name: 'Ada' },
        { member_id: 'ou_stranger', name: 'Eve' },
      ],
    }),
  );

  app.post('/open-apis/im/v1/messages', (c) => {
    const { receive_id: to, msg_type: type, content, uuid } = c.get('body');
    if (isTooLong(c.get('body'))) return refuse(230025, 'The message is too long');
    let message = uuid && messages.find((one) => one.uuid === uuid);
    if (!message) {
      const id = `om_sent_${messages.length + 1}`;
      message = { id, to, type, versions: [show(type, content)], isRecalled: false, uuid };
      messages.push(message);
    }
    return ok({ message_id: message.id, chat_id: to.startsWith('oc_') ? to : 'oc_direct' });
  });
  app.on(['PUT', 'DELETE'], '/open-apis/im/v1/messages/:id', (c) => {
    const message = messages.find(({ id, isRecalled }) => id === c.req.param('id') && !isRecalled);
    if (!message) return refuse(230011, 'The message was recalled');
    if (c.req.method === 'DELETE') message.isRecalled = true;
    else if (message.versions.length > MAX_EDITS) return refuse(230072, 'Edit limit reached');
    else if (isTooLong(c.get('body'))) return refuse(230025, 'The message is too long');
    else message.versions.push(show(message.type, c.get('body').content));
    return ok();
  });
  for (const kind of ['file', 'image']) {
    app.post(`/open-apis/im/v1/${kind}s`, async (c) => {
      const file: File = c.get('body')[kind];
      const key = `${kind}_${randomUUID()}`;
      uploads.set(key, { name: c.get('body').file_name ?? file.name, content: await file.text() });
      return ok({ [`${kind}_key`]: key });
    });
  }
  app.get('/open-apis/im/v1/messages/:id/resources/:key', (c) =>
    c.body(`content of ${c.req.param('key')}`, 200, {
      'content-type': c.req.query('type') === 'image' ? 'image/png' : 'application/octet-stream',
    }),
  );
  app.notFound(() => Response.json({ code: 404, msg: 'no such endpoint' }, { status: 404 }));

  const server = await serveOnLoopback(app.fetch);
  const fake = {
    /** Points the program at this fake. */
    env: {
      KIVOSTRELL_FEISHU_API: server.url,
      KIVOSTRELL_LARK_API: server.url,
      KIVOSTRELL_FEISHU_ACCOUNTS: server.url,
      KIVOSTRELL_LARK_ACCOUNTS: server.url,
    },
    requests,
    messages,
    uploads,
    /** Change it to reset the bot's secret. */
    appSecret: FEISHU_BOT.appSecret as string,
    /** Set it to a user's open id to scan the QR code. */
    scannedBy: undefined as string | undefined,
    /** What a chat's members see of the bot now. */
    shown: (to = 'oc_direct') =>
      messages.filter((one) => one.to === to && !one.isRecalled).map((one) => one.versions.at(-1)),
    /** Answers matching requests with this reply instead. A promise delays it. */
    stub(
      pattern: RegExp,
      reply: object,
      /** With `losesReply`, the request is carried out all the same. */
      { status = 200, times = Infinity, losesReply = false } = {},
    ) {
      stubs.push({ pattern, reply, status, times, losesReply });
    },
    pushEvent,
    /** Delivers a message to the bot. Returns a function that delivers the same one again. */
    deliver({ text = '', sender = OWNER, chatId = 'oc_direct', fields }: InboundMessage) {
      const message = {
        message_id: `om_${randomUUID()}`,
        chat_id: chatId,
        chat_type: chatId === 'oc_direct' ? 'p2p' : 'group',
        message_type: 'text',
        content: JSON.stringify({ text }),
        ...fields,
      };
      const event = { sender: { sender_id: { open_id: sender } }, message };
      const push = () => pushEvent('im.message.receive_v1', event);
      push();
      return push;
    },
    connectionCount: () => sockets.clients.size,
    dropConnections() {
      for (const socket of sockets.clients) socket.terminate();
    },
    async close() {
      fake.dropConnections();
      sockets.close();
      await server.close();
    },
  };
  return fake;
}
