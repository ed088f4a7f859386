// Holds the program's one agent engine: makes it, makes it anew when the model route changes, and
// ends it. Starts and disposals never overlap.
import type { KivoAgentEngine, ToolRouter } from '@kivostrell/kivoagent';
import type { UiEngineState, UiEngineStatus } from '../../contracts/engine/status.ts';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { deriveUiEngineStatus, type FactoryError } from './engine-status.ts';
import { configMatches, withEnvironmentKey } from './model-route.ts';
import { composeToolRouters } from './tool-routers.ts';

export type EngineFactory = (
  config: StartConfig,
  toolRouter: ToolRouter | undefined,
) => Promise<KivoAgentEngine>;

export interface EngineHostOptions {
  createEngine: EngineFactory;
  onStatus(status: UiEngineStatus): void;
  /** Tools that every engine gets, whatever comes from outside. */
  ownTools?: ToolRouter | undefined;
}

interface EngineReadyWaiter {
  resolve(engine: KivoAgentEngine | undefined): void;
  reject(error: unknown): void;
}

export class EngineHost {
  #engine: KivoAgentEngine | undefined;
  /** Holds the key, so it never leaves this process. */
  #lastStartConfig: StartConfig | undefined;
  #lastFactoryError: FactoryError | undefined;
  #isChanging = false;
  #isClosed = false;
  #waiters: EngineReadyWaiter[] = [];
  #lastPushedState: UiEngineState | undefined;
  /** The slots outlive every engine: the next one gets their routers again. */
  #routers: { external?: ToolRouter | undefined; feishu?: ToolRouter | undefined } = {};
  readonly #options: EngineHostOptions;

  constructor(options: EngineHostOptions) {
    this.#options = options;
  }

  get engine(): KivoAgentEngine | undefined {
    return this.#engine;
  }

  /** Throws when the engine cannot be made. With an unchanged route it only tells the status. */
  async start(request: StartConfig): Promise<void> {
    const config = withEnvironmentKey(request);
    // Whoever waited looks again: the route may be another one now.
    while (this.#isChanging) await this.#nextChange().catch(() => {});
    if (this.#isClosed) throw new Error('ENGINE_CLOSED: the program is ending');
    if (this.#engine && this.#lastStartConfig && configMatches(this.#lastStartConfig, config)) {
      this.pushStatus(true);
      return;
    }

    this.#isChanging = true;
    try {
      await this.#disposeEngine('[kivoagent]');
      const engine = await this.#options.createEngine(config, this.#composedRouter());
      // The program may have begun to end meanwhile; nothing would dispose this engine then.
      if (this.#isClosed) {
        await engine.dispose();
        throw new Error('ENGINE_CLOSED: the program is ending');
      }
      this.#engine = engine;
      this.#lastStartConfig = config;
      this.#lastFactoryError = undefined;
      this.#endChange((waiter) => waiter.resolve(engine));
    } catch (error) {
      this.#lastFactoryError = { message: messageOf(error), at: Date.now() };
      this.#endChange((waiter) => waiter.reject(error));
      throw error;
    } finally {
      this.pushStatus(true);
    }
  }

  /** Waits for an engine. Nothing comes when a disposal ends the wait; a failed start fails it. */
  whenReady(): Promise<KivoAgentEngine | undefined> {
    return this.#engine ? Promise.resolve(this.#engine) : this.#nextChange();
  }

  /** Ends the engine; a later start makes a new one. */
  async dispose(): Promise<void> {
    if (this.#isChanging) throw new Error('engine lifecycle in progress');
    this.#isChanging = true;
    const hadEngine = this.#engine !== undefined;
    await this.#disposeEngine('[kivoagent:dispose]');
    if (hadEngine) this.#lastFactoryError = undefined;
    this.#endChange((waiter) => waiter.resolve(undefined));
    if (hadEngine) this.pushStatus(true);
  }

  /** Ends the engine for good, one that is just being made included. */
  async close(): Promise<void> {
    this.#isClosed = true;
    const hadEngine = this.#engine !== undefined;
    const disposal = this.#disposeEngine('[kivoagent]');
    if (hadEngine) {
      this.#lastFactoryError = undefined;
      this.pushStatus(true);
    }
    await disposal;
    if (this.#isChanging) await this.#nextChange().catch(() => {});
  }

  getStatus(): UiEngineStatus {
    return deriveUiEngineStatus(this.#engine, this.#lastFactoryError);
  }

  /** Without force it tells only a new state, and nothing while an engine is being exchanged. */
  pushStatus(force = false): void {
    if (this.#isChanging && !force) return;
    const status = this.getStatus();
    if (!force && status.state === this.#lastPushedState) return;
    this.#lastPushedState = status.state;
    this.#options.onStatus(status);
  }

  setToolRouter(slot: 'external' | 'feishu', router: ToolRouter | undefined): void {
    this.#routers[slot] = router;
    if (!this.#engine) return;
    try {
      this.#engine.setExternalToolRouter(this.#composedRouter());
      console.log('[kivoagent-bridge] composite ToolRouter hot-swapped on live engine');
    } catch (error) {
      console.warn('[kivoagent-bridge] failed to hot-swap composite ToolRouter:', error);
    }
  }

  #composedRouter(): ToolRouter | undefined {
    const { external, feishu } = this.#routers;
    return composeToolRouters(this.#options.ownTools, composeToolRouters(external, feishu));
  }

  #nextChange(): Promise<KivoAgentEngine | undefined> {
    return new Promise((resolve, reject) => this.#waiters.push({ resolve, reject }));
  }

  #endChange(settle: (waiter: EngineReadyWaiter) => void): void {
    this.#isChanging = false;
    for (const waiter of this.#waiters.splice(0)) settle(waiter);
  }

  /** Readers find no engine from the first moment on, never a half-disposed one. */
  async #disposeEngine(tag: string): Promise<void> {
    const engine = this.#engine;
    this.#engine = undefined;
    await engine?.dispose().catch((error) => {
      console.warn(`${tag} engine.dispose() rejected:`, error);
    });
  }
}
