// Holds the provider catalog: the bundled copy, replaced by newer ones from the catalog service.
// The latest one is cached for the next start.
import { mkdir, readFile, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { getCatalog, setCatalogIfNewer } from '@kivostrell/model-catalog/store';
import type { CatalogV1 } from '@kivostrell/model-catalog/types';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { CatalogRefreshResult, CatalogUpdate } from '../../contracts/ipc/model-route.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getDesktop } from '../core/desktop.ts';
import { proxiedFetch } from '../core/network.ts';
import { getUserDataDir } from '../core/paths.ts';
import { pushToShell } from '../ipc/push.ts';
import { handleOrReject } from '../ipc/registry.ts';

const freshMs = 24 * 60 * 60 * 1000;
const pollMs = 60 * 60 * 1000;
const timeoutMs = 15_000;

interface CatalogServiceOptions {
  bundlePath: string;
  userDataDir: string;
  /** Absent: no service publishes a catalog. */
  serviceUrl?: string | undefined;
  onUpdate(update: CatalogUpdate): void;
}

export class CatalogService {
  readonly #options: CatalogServiceOptions;
  readonly #ended = new AbortController();
  readonly #loaded: Promise<void>;
  #refreshing: Promise<CatalogRefreshResult> | undefined;
  #askedAt = 0;

  constructor(options: CatalogServiceOptions) {
    this.#options = options;
    this.#loaded = this.#load();
  }

  async get() {
    await this.#loaded;
    return getCatalog();
  }

  /** Fetches the catalog, at most once a day unless forced. */
  async refresh({ force = false } = {}): Promise<CatalogRefreshResult> {
    await this.#loaded;
    // The clock may have been wrong at that time, and the date lie ahead.
    const isFresh = Math.abs(Date.now() - this.#askedAt) < freshMs;
    if (!force && isFresh) return { ok: true, status: 'fresh' };
    this.#refreshing ??= this.#fetchCatalog().finally(() => {
      this.#refreshing = undefined;
    });
    return this.#refreshing;
  }

  /** Refreshes periodically until disposed. */
  async poll(): Promise<void> {
    const { signal } = this.#ended;
    while (this.#options.serviceUrl && !signal.aborted) {
      await this.refresh();
      await wait(pollMs, undefined, { signal, ref: false }).catch(() => {});
    }
  }

  dispose(): void {
    this.#ended.abort();
  }

  get #cachePath(): string {
    return join(this.#options.userDataDir, 'model-catalog.json');
  }

  async #load(): Promise<void> {
    const sources = [
      [this.#options.bundlePath, 'bundle'],
      [this.#cachePath, 'cloud'],
    ] as const;
    for (const [path, source] of sources) {
      try {
        await this.#take(await readFile(path, 'utf8'), source);
      } catch (error) {
        const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
        if (!isMissing || source === 'bundle') console.warn(`[catalog] ${path} not used:`, error);
      }
    }
    this.#askedAt = await stat(this.#cachePath).then(
      ({ mtimeMs }) => mtimeMs,
      () => 0,
    );
  }

  async #take(text: string, source: CatalogUpdate['source']): Promise<boolean> {
    // The tests validate the shipped copy, which spares every start the schema library.
    const catalog: CatalogV1 =
      source === 'bundle'
        ? JSON.parse(text)
        : (await import('@kivostrell/model-catalog/schema')).parseBundleCatalog(text);
    const isNewer = setCatalogIfNewer(catalog, source);
    if (isNewer) this.#options.onUpdate({ catalog, source });
    return isNewer;
  }

  async #fetchCatalog(): Promise<CatalogRefreshResult> {
    const { serviceUrl } = this.#options;
    if (!serviceUrl) return refused('NO_SERVICE', 'No service publishes a provider catalog');
    try {
      const signal = AbortSignal.any([this.#ended.signal, AbortSignal.timeout(timeoutMs)]);
      const response = await proxiedFetch(new URL('/catalog/v1.json', serviceUrl).href, {
        headers: { accept: 'application/json' },
        signal,
      });
      if (!response.ok) return refused('HTTP_ERROR', `HTTP ${response.status}`);
      const text = await response.text();
      const isNewer = await this.#take(text, 'cloud');
      this.#askedAt = Date.now();
      if (isNewer) await this.#keep(text);
      else await this.#noteRequest();
      return { ok: true, status: isNewer ? 'updated' : 'unchanged' };
    } catch (error) {
      const message = messageOf(error);
      console.warn(`[catalog] refresh failed: ${message}`);
      return refused('REFRESH_FAILED', message);
    }
  }

  /** The cache's time tells the next start when the service was last asked. */
  async #noteRequest(): Promise<void> {
    const now = new Date();
    await utimes(this.#cachePath, now, now).catch(() => {});
  }

  /** Caches the catalog. A failure is harmless: the next start fetches it again. */
  async #keep(text: string): Promise<void> {
    await mkdir(this.#options.userDataDir, { recursive: true })
      .then(() => atomicWrite(this.#cachePath, text))
      .catch((error) => console.warn('[catalog] not kept for the next start:', error));
  }
}

const refused = (code: string, message: string): CatalogRefreshResult => ({
  ok: false,
  error: { code, message },
});

export function bootCatalogBridge(): CatalogService {
  const service = new CatalogService({
    bundlePath: fileURLToPath(new URL('../../resources/catalog-fallback.json', import.meta.url)),
    userDataDir: getUserDataDir(),
    serviceUrl: process.env.KIVOSTRELL_CATALOG_URL,
    onUpdate: (update) => pushToShell('catalog:updated', update),
  });
  handleOrReject('catalog:get', () => service.get());
  handleOrReject('catalog:refresh', (options) => service.refresh(options));
  getDesktop().on('before-quit', () => service.dispose());
  void service.poll();
  return service;
}
