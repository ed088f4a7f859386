// How the program ends. An ordinary quit starts every disposal and waits for none; installing an
// update waits for them, since a process left behind would keep the program's files busy.
import { setQuitting } from './quitting.ts';

/** Stops what an entry started. Must be safe to repeat: a quit can be cancelled and requested again. */
export type Disposer = (trigger: 'before-quit' | 'awaitFullShutdown' | 'will-quit') => unknown;

export interface Disposal {
  label: string;
  dispose?: Disposer;
  /** Left out while an update is being installed. */
  isForQuitOnly?: boolean;
}

export interface Shutdown {
  onBeforeQuit(): void;
  /** Never fails; ends at the latest after `timeoutMs`. */
  awaitFullShutdown(timeoutMs?: number): Promise<void>;
}

export function createShutdown(disposals: readonly Disposal[]): Shutdown {
  let running: Promise<void> | undefined;

  function onBeforeQuit(): void {
    setQuitting();
    if (running) {
      console.log('[before-quit] graceful shutdown in progress/done, skipping sync cleanup');
      return;
    }
    for (const { dispose } of disposals) {
      // Not awaited, and a failure must not stop the next disposal.
      Promise.try(() => dispose?.('before-quit')).catch(() => {});
    }
  }

  async function awaitFullShutdown(timeoutMs = 8000): Promise<void> {
    if (running) {
      await Promise.race([running, pause(timeoutMs).done]);
      return;
    }
    setQuitting();
    running = disposeAll(timeoutMs);
    await running;
  }

  async function disposeAll(timeoutMs: number): Promise<void> {
    const start = Date.now();
    console.log('[shutdown] graceful shutdown starting…');
    const tasks = disposals
      .filter(({ dispose, isForQuitOnly }) => dispose && !isForQuitOnly)
      .map(async ({ label, dispose }) => {
        try {
          await dispose?.('awaitFullShutdown');
          console.log(`[shutdown] ${label} done (${Date.now() - start}ms)`);
        } catch (error) {
          console.warn(`[shutdown] ${label} rejected:`, (error as Error)?.message || error);
        }
      });
    const cap = pause(timeoutMs);
    const isCapped = await Promise.race([Promise.all(tasks).then(() => false), cap.done]);
    cap.cancel();
    if (isCapped) {
      console.warn(`[shutdown] timeout ${timeoutMs}ms reached — proceeding to quit anyway`);
    }
    console.log(`[shutdown] graceful shutdown finished in ${Date.now() - start}ms`);
  }

  return { onBeforeQuit, awaitFullShutdown };
}

function pause(ms: number): { done: Promise<true>; cancel: () => void } {
  let timer: NodeJS.Timeout | undefined;
  const done = new Promise<true>((resolve) => {
    timer = setTimeout(() => resolve(true), ms);
  });
  return { done, cancel: () => clearTimeout(timer) };
}
