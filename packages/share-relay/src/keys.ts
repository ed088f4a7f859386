// Everything that the relay derives from its secret, so that it needs no database.
import { createHmac, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { safeEqual } from './protocol.ts';

const HOST_TOKEN_LIFETIME_MS = 3_600_000;
/** Without capitals, since a shortcode may be used as a host name. */
const ALPHABET = 'abcdefghijklmnopqrstuvwxyz234567';
const HALF_CODE_LENGTH = 6;

export const randomToken = () => randomBytes(32).toString('base64url');

/** Creates the file, readable by its owner only, on first use. */
export function loadSecret(file: string): string {
  mkdirSync(dirname(file), { recursive: true });
  try {
    writeFileSync(file, randomToken(), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  // A crash can leave a file full of zeros, which anyone could guess.
  const secret = readFileSync(file, 'utf8').replaceAll('\0', '').trim();
  if (secret.length < 32) throw new Error(`WEAK_SECRET: ${file} must hold 32 characters or more`);
  return secret;
}

export class RelayKeys {
  readonly #secret: string;
  /** Host tokens end with the process. */
  readonly #runId = randomToken();

  constructor(secret: string) {
    this.#secret = secret;
  }

  hostToken(hostId: string, expiresAt = Date.now() + HOST_TOKEN_LIFETIME_MS): string {
    return `${expiresAt}.${this.#sign('host', this.#runId, hostId, expiresAt).toString('base64url')}`;
  }

  isHostToken(token: string, hostId: string): boolean {
    const expiresAt = Number.parseInt(token, 10);
    return expiresAt > Date.now() && safeEqual(token, this.hostToken(hostId, expiresAt));
  }

  /** Half random and half signature: after a restart only its own host can claim a shortcode. */
  shortcode(hostId: string, nonce = spell(randomBytes(HALF_CODE_LENGTH))): string {
    return nonce + spell(this.#sign('shortcode', hostId, nonce).subarray(0, HALF_CODE_LENGTH));
  }

  isShortcodeOf(shortcode: string, hostId: string): boolean {
    return safeEqual(shortcode, this.shortcode(hostId, shortcode.slice(0, HALF_CODE_LENGTH)));
  }

  /** Stable across reloads and restarts, since the host stores a visitor's data under it. */
  sessionId(shortcode: string, visitorId: string): string {
    return this.#sign('session', shortcode, visitorId).toString('base64url', 0, 18);
  }

  #sign(...parts: (string | number)[]): Buffer {
    return createHmac('sha256', this.#secret).update(JSON.stringify(parts)).digest();
  }
}

const spell = (bytes: Buffer) => Array.from(bytes, (byte) => ALPHABET[byte % 32]).join('');
