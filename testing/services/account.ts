// A fake of the official API host: phone login, account, and a relay to a scripted model.
import { randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import type { ModelServer } from '../model-server.ts';
import { serveOnLoopback } from './serve.ts';

export const SMS_CODE = '246810';
export const CAPTCHA_ANSWER = '7K3P';
const MAX_DEVICES = 2;
const captchaImage = `data:image/svg+xml;base64,${btoa(
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 112 36"><text x="26" y="26" font-size="22">${CAPTCHA_ANSWER}</text></svg>`,
)}`;

interface Binding {
  id: number;
  deviceId: string;
  name: string;
  lastSeenAt: string;
  token: string;
}

export async function startAccountService(model: ModelServer, loginPath = '/token') {
  let bindings: Binding[] = [];
  let lastId = 0;
  const expired = new Set<string>();
  const resetAt = Math.floor(Date.now() / 1000) + 5 * 3600;
  const quota = { used: 4_478_878, limit: 10e6, remaining: 5_521_122, resetAt, started: true };
  const devicesFor = (ownToken: string) =>
    bindings.map(({ token, ...device }) => ({ ...device, isCurrent: token === ownToken }));
  const tokenOf = ({ headers }: Request) =>
    headers.get('x-api-key') ?? headers.get('authorization')?.split(' ')[1] ?? '';

  function bind(deviceId: string, name: string): string {
    const token = `login-token-${randomUUID()}`;
    bindings = bindings.filter((binding) => binding.deviceId !== deviceId);
    bindings.push({ id: ++lastId, deviceId, name, lastSeenAt: new Date().toISOString(), token });
    return token;
  }

  const app = new Hono();
  app.get(`${loginPath}/captcha`, (c) =>
    c.json({ enabled: true, captchaId: 'c1', image: captchaImage }),
  );
  app.post(`${loginPath}/send-code`, async (c) => {
    const { phone, captchaCode } = await c.req.json();
    if (!/^\d{11}$/.test(phone)) return c.json({ error: 'INVALID_PHONE' }, 400);
    if (captchaCode !== CAPTCHA_ANSWER) return c.json({ error: 'CAPTCHA_FAILED' }, 400);
    return c.json({ ttlSec: 60, channel: 'sms' });
  });
  app.post(`${loginPath}/verify-code`, async (c) => {
    const { code, deviceId, deviceName } = await c.req.json();
    if (code !== SMS_CODE) return c.json({ error: 'CODE_INVALID' }, 401);
    if (bindings.filter((binding) => binding.deviceId !== deviceId).length >= MAX_DEVICES) {
      return c.json({ error: 'DEVICE_CAP', devices: devicesFor('') }, 422);
    }
    const token = bind(deviceId, deviceName);
    return c.json({ token, devices: devicesFor(token), quota });
  });
  // The routes below need a valid token.
  app.use(async (c, next) => {
    const token = tokenOf(c.req.raw);
    if (expired.has(token)) return c.json({ error: 'TOKEN_EXPIRED' }, 401);
    const isBound = bindings.some((binding) => binding.token === token);
    return isBound ? next() : c.json({ error: 'DEVICE_UNBOUND' }, 401);
  });
  app.get(`${loginPath}/me`, (c) =>
    c.json({ phoneMasked: '138****0000', devices: devicesFor(tokenOf(c.req.raw)), quota }),
  );
  app.post(`${loginPath}/devices/:id/unbind`, (c) => {
    const others = bindings.filter(({ id }) => id !== Number(c.req.param('id')));
    if (others.length === bindings.length) return c.json({ error: 'DEVICE_NOT_FOUND' }, 404);
    bindings = others;
    return c.json({ devices: devicesFor(tokenOf(c.req.raw)) });
  });
  app.on('POST', ['/anthropic/v1/messages', '/openai/v1/chat/completions'], async (c) => {
    const url = model.url + c.req.path.replace(/^\/\w+\/v1/, '');
    const { body, status, headers } = await fetch(url, {
      method: 'POST',
      body: await c.req.text(),
    });
    const type = headers.get('content-type') ?? '';
    return new Response(body, { status, headers: { 'content-type': type } });
  });

  return {
    ...(await serveOnLoopback(app.fetch)),
    bind,
    deviceNames: () => bindings.map(({ name }) => name),
    expireTokens() {
      for (const { token } of bindings) expired.add(token);
    },
  };
}
