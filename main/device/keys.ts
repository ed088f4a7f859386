// The keys that sign grants, trusted peers and the audit log. They load at the first device action.
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../contracts/message-of.ts';
import { findDesktop } from '../core/desktop.ts';
import { isPackaged } from '../core/packaged.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { getUserDataDir } from '../core/paths.ts';
import { setAsideDamaged } from '../core/state-file.ts';

const keyNames = ['grant-store', 'tofu-store', 'audit-log'] as const;
type SecureKeyName = (typeof keyNames)[number];

const service = 'me.kivostrell.desktop';
const cache = new Map<SecureKeyName, Buffer>();
let warmup: Promise<void> | undefined;

class SecureKeyUnavailableError extends Error {
  override readonly name = 'SecureKeyUnavailableError';
  readonly code = 'SECURE_KEY_UNAVAILABLE';
}

/** Concurrent callers share one attempt. After a failure the next call starts over. */
export function warmupKeys({ showUserDialog = false } = {}): Promise<void> {
  warmup ??= loadKeys(showUserDialog).catch((error) => {
    warmup = undefined;
    throw error;
  });
  return warmup;
}

async function loadKeys(showUserDialog: boolean): Promise<void> {
  // The dialog explains the password prompt of macOS, which other systems don't show.
  if (showUserDialog && isPackaged() && process.platform === 'darwin') await explainKeychain();
  for (const name of keyNames) if (!cache.has(name)) cache.set(name, await resolveKey(name));
}

export function getSecureHmacKeySync(name: SecureKeyName): Buffer {
  const key = cache.get(name) ?? (isPackaged() ? undefined : developmentFallback(name));
  if (!key) {
    throw new SecureKeyUnavailableError(
      `HMAC key for ${name} not hydrated — call warmupKeys() before sync accessors.`,
    );
  }
  cache.set(name, key);
  return key;
}

async function resolveKey(name: SecureKeyName): Promise<Buffer> {
  // The system ties "Always Allow" to the program's signature, which a development build lacks.
  if (!isPackaged() && process.env.KIVOSTRELL_FORCE_KEYCHAIN !== 'true') {
    console.warn(
      `[keychain] ${name}: dev-build bypass — using built-in dev constant (NOT for production)`,
    );
    return developmentKey();
  }
  try {
    return await readOrCreateKey(name);
  } catch (cause) {
    console.warn(`[keychain] ${name}: OS keychain access failed: ${messageOf(cause)}`);
    const fallback = isPackaged() ? undefined : developmentFallback(name);
    if (fallback) return fallback;
    throw new SecureKeyUnavailableError(
      isPackaged()
        ? `Cannot access OS keychain for ${name}. Please unlock your keychain and retry.`
        : `No HMAC key available for ${name}. Set KIVOSTRELL_ALLOW_DEV_HMAC_KEY=true for development.`,
      { cause },
    );
  }
}

async function readOrCreateKey(name: SecureKeyName): Promise<Buffer> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // By default Linux falls back to kernel memory, which loses the key at the next boot.
  const entry = new AsyncEntry(service, name, { linux: { store: 'secret-service' } });
  let stored = await entry.getPassword();
  if (!stored) {
    stored = randomBytes(32).toString('hex');
    await entry.setPassword(stored);
    console.info(`[keychain] ${name}: generated + stored new key in OS keychain`);
  }
  const key = Buffer.from(stored, 'hex');
  if (key.length < 16) throw new Error(`Keychain returned key shorter than 16 bytes for ${name}`);
  return key;
}

function developmentFallback(name: SecureKeyName): Buffer | undefined {
  const given = process.env.KIVOSTRELL_DEV_GRANT_HMAC_KEY ?? '';
  if (given.length >= 32) {
    console.warn(`[keychain] ${name}: using the key from the environment (DEV ONLY)`);
    return Buffer.from(given);
  }
  if (process.env.KIVOSTRELL_ALLOW_DEV_HMAC_KEY !== 'true') return undefined;
  console.warn(`[keychain] ${name}: using built-in dev constant (DEV ONLY)`);
  return developmentKey();
}

/** The build setting, or else a key that is made once for this user data folder. */
function developmentKey(): Buffer {
  const setting = process.env.KIVOSTRELL_BUILD_DEV_HMAC_KEY;
  if (setting) return Buffer.from(setting);
  const file = join(getUserDataDir(), 'device-dev.key');
  // Anyone could sign with an emptied or zeroed key.
  if (existsSync(file) && !/^[0-9a-f]{64}$/.test(readFileSync(file, 'utf8'))) setAsideDamaged(file);
  if (!existsSync(file)) {
    mkdirSync(getUserDataDir(), { recursive: true });
    writeFileSync(file, randomBytes(32).toString('hex'), { mode: 0o600, flush: true });
  }
  return readFileSync(file);
}

const keychainTexts = {
  en: {
    message:
      'KivoStrell security: apps that use devices or the local network need a one-time approval',
    detail: [
      'This app asks for your devices or your local network. KivoStrell stores a set of security keys in your macOS keychain, which protect the record of what you have allowed from tampering.',
      '',
      'macOS will now ask you to:',
      '1. Enter your Mac login password',
      '2. Click "Always Allow" (⚠️ not "Allow", which counts only this once)',
      '',
      'After that, KivoStrell starts without asking again.',
    ].join('\n'),
    buttons: ['Continue'],
  },
  zh: {
    message: 'KivoStrell 安全设置：首次使用设备/网络能力需要一次性授权',
    detail: [
      '这个 quarn app 需要访问硬件或局域网资源。KivoStrell 会把一套安全密钥存到你的 macOS 钥匙串里，用来防止本地篡改设备访问授权记录。',
      '',
      '接下来 macOS 会弹窗要求你：',
      '1. 输入 Mac 登录密码',
      '2. 点击"始终允许"（⚠️ 不是"允许"——那个只授权这一次）',
      '',
      '授权一次以后再启动 KivoStrell 不会再弹窗。',
    ].join('\n'),
    buttons: ['继续'],
  },
};

async function explainKeychain(): Promise<void> {
  const texts = keychainTexts[await readMainWindowLocale()];
  await findDesktop()
    ?.dialogs.message({ type: 'info', cancelButton: 0, ...texts })
    .catch(() => {});
}
