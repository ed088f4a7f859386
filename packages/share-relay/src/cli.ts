// Runs a relay by itself. README.md describes the settings.
import { loadSecret } from './keys.ts';
import { startRelay } from './relay.ts';

const setting = (name: string) => process.env[`SHARE_RELAY_${name}`]?.trim() || undefined;

const relay = await startRelay({
  port: Number(setting('PORT') ?? 8765),
  bind: setting('BIND'),
  secret: loadSecret(setting('SECRET_FILE') ?? 'share-relay.secret'),
  authToken: setting('AUTH_TOKEN'),
  adminToken: setting('ADMIN_TOKEN'),
  zone: setting('ZONE')?.toLowerCase(),
  abuseEmail: setting('ABUSE_EMAIL'),
});
console.log(`The share relay listens on ${relay.origin}`);
