// Answers a repeated invocation with the response of the first, so that no write runs twice.
import type { InvokeResponse } from '../../contracts/mcp/invoke.ts';

const GC_INTERVAL_MS = 60_000;

export class InvokeDedupCache {
  readonly #settled = new Map<string, { response: InvokeResponse; expiresAt: number }>();
  readonly #running = new Map<string, Promise<InvokeResponse>>();
  readonly #ttlMs: number;
  readonly #maxEntries: number;
  #sweeper: NodeJS.Timeout | undefined;

  constructor({ ttlMs = 300_000, maxEntries = 10_000 } = {}) {
    this.#ttlMs = ttlMs;
    this.#maxEntries = maxEntries;
  }

  /** Calls `invoke` unless this invocation is running or was answered recently. */
  async runOnce(invokeId: string, invoke: () => Promise<InvokeResponse>): Promise<InvokeResponse> {
    if (!invokeId) return invoke();
    const known = this.#running.get(invokeId) ?? this.#lookup(invokeId);
    if (known) return known;
    const running = invoke();
    this.#running.set(invokeId, running);
    try {
      const response = await running;
      this.#remember(invokeId, response);
      return response;
    } finally {
      this.#running.delete(invokeId);
    }
  }

  #lookup(invokeId: string): InvokeResponse | undefined {
    const entry = this.#settled.get(invokeId);
    if (entry && Date.now() < entry.expiresAt) return entry.response;
    this.#settled.delete(invokeId);
    return undefined;
  }

  #remember(invokeId: string, response: InvokeResponse): void {
    if (this.#settled.size >= this.#maxEntries) {
      const [oldest = ''] = this.#settled.keys();
      this.#settled.delete(oldest);
    }
    this.#settled.set(invokeId, { response, expiresAt: Date.now() + this.#ttlMs });
    this.#sweeper ??= setInterval(() => this.#sweep(), GC_INTERVAL_MS).unref();
  }

  #sweep(): void {
    for (const invokeId of this.#settled.keys()) this.#lookup(invokeId);
    if (this.#settled.size > 0) return;
    clearInterval(this.#sweeper);
    this.#sweeper = undefined;
  }
}
