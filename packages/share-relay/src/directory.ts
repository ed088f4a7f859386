// The relay's memory: connected hosts, and the shares that lead to them.
import type { Duplex } from 'node:stream';
import type { WebSocket } from 'ws';
import type { ShortcodeGrant } from './protocol.ts';
import type { Tunnel } from './tunnel.ts';

export interface Share extends ShortcodeGrant {
  hostId: string;
  appPath: string;
  /** Open WebSockets, by session id. */
  visitors: Map<string, WebSocket>;
  /** The streams of HTTP responses in progress. */
  downloads: Set<Duplex>;
}

export class Directory {
  readonly tunnels = new Map<string, Tunnel>();
  readonly #shares = new Map<string, Share>();

  get shareCount(): number {
    return this.#shares.size;
  }

  find(shortcode: string): Share | undefined {
    const share = this.#shares.get(shortcode);
    return share && share.expiresAt > Date.now() ? share : undefined;
  }

  sharesOf(hostId: string): Share[] {
    return [...this.#shares.values()].filter((share) => share.hostId === hostId);
  }

  add(share: Share): void {
    const expired = this.#shares.get(share.shortcode);
    if (expired) this.remove(expired);
    this.#shares.set(share.shortcode, share);
  }

  /** Returns the number of visitors that were cut off. */
  remove(share: Share): number {
    this.#shares.delete(share.shortcode);
    for (const download of share.downloads) download.destroy();
    return disconnectVisitors(share);
  }

  removeExpired(): void {
    for (const share of this.#shares.values()) {
      if (share.expiresAt <= Date.now()) this.remove(share);
    }
  }
}

export function disconnectVisitors({ visitors }: Share): number {
  const count = visitors.size;
  for (const socket of visitors.values()) socket.terminate();
  visitors.clear();
  return count;
}
