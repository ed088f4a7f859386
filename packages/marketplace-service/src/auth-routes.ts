import { randomUUID } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import { type Accounts, canRebind, toPublisher } from './accounts.ts';
import { ApiError, readBody } from './errors.ts';
import { LoginCodes } from './login-codes.ts';

export interface LoginOptions {
  /** Gets a code to its recipient, an e-mail address or a phone number. */
  deliverCode(recipient: string, code: string): void;
  /** Makes the image for a captcha's digits. Without it, no captcha guards the SMS codes. */
  renderCaptcha?(digits: string): string;
}

const email = z.string().trim().toLowerCase().max(254).pipe(z.email());
const phone = z
  .string()
  .transform((text) => text.replace(/[\s-]/g, ''))
  .pipe(z.string().regex(/^\+?\d{8,15}$/, 'not a phone number'));
const code = z.string().trim();
const optionalText = z.string().trim().max(64).optional();

export function authRoutes(accounts: Accounts, options: LoginOptions): Hono {
  const routes = new Hono();
  const [codes, captchas] = [new LoginCodes(), new LoginCodes()];
  const accountOf = (c: Context) => accounts.authenticate(c.req.header('authorization'));

  function withCode<T>(subject: string, given: string, work: () => T): T {
    if (!codes.matches(subject, given)) {
      throw new ApiError(401, 'E_BAD_CODE', 'The code is wrong or has expired.');
    }
    const result = work();
    codes.consume(subject);
    return result;
  }

  function signIn(kind: 'email' | 'phone', contact: string, given: string, username?: string) {
    return withCode(contact, given, () => {
      const known = accounts.find(kind, contact);
      const account = known ?? accounts.create(username, { [kind]: contact });
      const token = accounts.issueToken(account);
      return { ok: true, token, is_new: !known, publisher: toPublisher(account) };
    });
  }

  routes.post('/send-code', async (c) => {
    const body = await readBody(c, z.object({ email }));
    options.deliverCode(body.email, codes.issue(body.email));
    return c.json({ ok: true });
  });

  routes.post('/verify', async (c) => {
    const body = await readBody(c, z.object({ email, code, username: optionalText }));
    return c.json(signIn('email', body.email, body.code, body.username));
  });

  routes.get('/captcha', (c) => {
    if (!options.renderCaptcha) return c.json({ ok: true, enabled: false });
    const captchaId = randomUUID();
    const image = options.renderCaptcha(captchas.issue(captchaId, 4));
    return c.json({ ok: true, enabled: true, captchaId, image });
  });

  routes.post('/send-sms', async (c) => {
    const schema = z.object({ phone, captchaId: optionalText, captchaCode: optionalText });
    const { captchaId = '', captchaCode = '', ...body } = await readBody(c, schema);
    const isSolved = captchas.matches(captchaId, captchaCode);
    captchas.consume(captchaId);
    if (options.renderCaptcha && !isSolved) {
      throw new ApiError(400, 'CAPTCHA_FAILED', 'The digits are wrong or have expired.');
    }
    options.deliverCode(body.phone, codes.issue(body.phone));
    return c.json({ ok: true });
  });

  routes.post('/verify-sms', async (c) => {
    const body = await readBody(c, z.object({ phone, code, username: optionalText }));
    return c.json(signIn('phone', body.phone, body.code, body.username));
  });

  routes.post('/bind-email/send-code', async (c) => {
    const { publisher_id } = accountOf(c);
    const body = await readBody(c, z.object({ email }));
    options.deliverCode(body.email, codes.issue(`${publisher_id} ${body.email}`));
    return c.json({ ok: true });
  });

  routes.post('/bind-email/verify', async (c) => {
    const body = await readBody(c, z.object({ email, code }));
    const account = accountOf(c);
    const bound = withCode(`${account.publisher_id} ${body.email}`, body.code, () =>
      accounts.bindEmail(account, body.email),
    );
    const merged = bound.publisher_id !== account.publisher_id;
    const token = merged ? accounts.issueToken(bound) : undefined;
    return c.json({ ok: true, merged, token, publisher: toPublisher(bound) });
  });

  routes.get('/binding', (c) => {
    const account = accountOf(c);
    const bound = account.email !== null;
    return c.json({ ok: true, bound, email: account.email ?? '', can_rebind: canRebind(account) });
  });

  routes.get('/check-username', (c) => {
    const reason = accounts.checkUsername(c.req.query('username') ?? '');
    return c.json({ ok: true, available: !reason, reason });
  });

  routes.post('/update-profile', async (c) => {
    const body = await readBody(
      c,
      z.object({ display_name: optionalText, username: optionalText }),
    );
    return c.json({ ok: true, publisher: toPublisher(accounts.updateProfile(accountOf(c), body)) });
  });

  return routes;
}
