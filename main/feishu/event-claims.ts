// Apps' subscriptions to inbound messages. A claim with `suppress` takes its chats from the agent.
import type { FeishuMessageEvent } from '../../contracts/ipc/feishu.ts';

export interface FeishuEventClaim {
  /** Absent or empty: every chat. */
  chatIds?: string[] | undefined;
  suppress?: boolean | undefined;
  ttlMs?: number | undefined;
  /** False once the page that made the claim has gone, or may no longer hold it. */
  isHeld(): boolean;
  deliver(event: FeishuMessageEvent): void;
}

export class EventClaims {
  readonly #byApp = new Map<string, FeishuEventClaim & { expiresAt: number }>();

  /** Replaces the app's previous claim. */
  register(appId: string, claim: FeishuEventClaim): void {
    // Apps that want no limit may also pass null, which arrives as 0.
    this.#byApp.set(appId, { ...claim, expiresAt: performance.now() + (claim.ttlMs || Infinity) });
  }

  release(appId: string): void {
    this.#byApp.delete(appId);
  }

  has(appId: string): boolean {
    this.#dropDead();
    return this.#byApp.has(appId);
  }

  /** Hands the event to every app that claims its chat. True if one of them answers it. */
  deliver(event: FeishuMessageEvent): boolean {
    this.#dropDead();
    const covering = [...this.#byApp.values()].filter(
      ({ chatIds }) => !chatIds?.length || chatIds.includes(event.chatId),
    );
    for (const claim of covering) Promise.try(claim.deliver, event).catch(() => {});
    return covering.some(({ suppress }) => suppress);
  }

  #dropDead(): void {
    for (const [appId, claim] of this.#byApp) {
      if (performance.now() >= claim.expiresAt || !claim.isHeld()) this.#byApp.delete(appId);
    }
  }
}
