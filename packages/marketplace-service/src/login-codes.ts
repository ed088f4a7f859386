// One-time codes. They are kept in memory only, so a restart voids them.
import { randomInt } from 'node:crypto';
import { ApiError } from './errors.ts';

interface Issued {
  code: string | undefined;
  expiresAt: number;
  /** Both count from the first code until ten minutes after the last. */
  sends: number;
  wrongGuesses: number;
}

const LIFETIME_MS = 10 * 60_000;
const MAX_SENDS = 5;
const MAX_WRONG_GUESSES = 5;
const MAX_OPEN_CODES = 10_000;

export class LoginCodes {
  readonly #issued = new Map<string, Issued>();

  /** Replaces the subject's earlier code. */
  issue(subject: string, digits = 6): string {
    for (const [key, { expiresAt }] of this.#issued) {
      if (expiresAt <= performance.now()) this.#issued.delete(key);
    }
    const { sends = 0, wrongGuesses = 0 } = this.#issued.get(subject) ?? {};
    const isExhausted = sends >= MAX_SENDS || wrongGuesses >= MAX_WRONG_GUESSES;
    if (isExhausted || this.#issued.size >= MAX_OPEN_CODES) {
      throw new ApiError(429, 'E_RATE_LIMITED', 'Too many attempts. Try again in ten minutes.');
    }
    const code = String(randomInt(10 ** digits)).padStart(digits, '0');
    const expiresAt = performance.now() + LIFETIME_MS;
    this.#issued.set(subject, { code, expiresAt, sends: sends + 1, wrongGuesses });
    return code;
  }

  /** A correct code stays valid until it is consumed: a new account is first asked for its name. */
  matches(subject: string, code: string): boolean {
    const issued = this.#issued.get(subject);
    if (!issued?.code || issued.expiresAt <= performance.now()) return false;
    if (issued.code === code) return true;
    if (++issued.wrongGuesses >= MAX_WRONG_GUESSES) issued.code = undefined;
    return false;
  }

  consume(subject: string): void {
    this.#issued.delete(subject);
  }
}
