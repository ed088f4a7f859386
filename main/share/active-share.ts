import type { Duplex } from 'node:stream';
import type { ShareRegistration } from '../../contracts/ipc/share.ts';
import type { AppSharingCapabilities, ShareMode } from '../../contracts/manifest/types.ts';

const PIN_WINDOW_MS = 3_600_000;
const MAX_PIN_FAILURES = 5;

/** A share as the host keeps it. The PIN never leaves this record. */
export interface ActiveShare extends ShareRegistration {
  pin?: string;
  pinBudget: PinBudget;
  /** The most that the app's manifest allows, whatever the user picked. */
  declaredMode?: ShareMode | undefined;
  capabilities?: AppSharingCapabilities;
  /** The visitors' RPC streams. */
  visitors: Set<Duplex>;
  /** The stable copies that pages came from, in their order. A merge puts another folder there. */
  copies: unknown[];
  /** The latest copy, counted from 1, whose pages have saved the common state. */
  savingCopy: number;
  /** File responses in progress. */
  downloads: Set<{ destroy(): void }>;
  /** The latest pages, by everything that they were made from. */
  pages: Map<string, Promise<Buffer>>;
}

export const hasExpired = ({ expiresAt }: ShareRegistration) => expiresAt <= Date.now();

export function toRegistration(share: ActiveShare): ShareRegistration {
  const { appId, shortcode, shareToken, expiresAt, link, shareMode } = share;
  return { appId, shortcode, shareToken, expiresAt, link, ...(shareMode && { shareMode }) };
}

/** Returns how many there were. */
export function disconnectVisitors({ visitors }: ActiveShare): number {
  const count = visitors.size;
  for (const stream of visitors) stream.destroy();
  visitors.clear();
  return count;
}

/** Wrong PINs count per share, not per visitor: anyone can become a new visitor. */
export class PinBudget {
  /** By `performance.now()`: after the clock was set back, the lock would last that much longer. */
  #failureTimes: number[] = [];

  get isSpent(): boolean {
    const since = performance.now() - PIN_WINDOW_MS;
    this.#failureTimes = this.#failureTimes.filter((time) => time > since);
    return this.#failureTimes.length >= MAX_PIN_FAILURES;
  }

  recordFailure(): void {
    this.#failureTimes.push(performance.now());
  }

  reset(): void {
    this.#failureTimes = [];
  }
}
