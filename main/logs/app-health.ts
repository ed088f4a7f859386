import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { AppHealth, AppHealthStatus, HealthChangeEvent } from '../../contracts/log-events.ts';
import { ensureAppBranchDir } from '../app-branch/ensure-branch.ts';
import { resolveAppRuntimeDir } from '../app-home/app-layout.ts';
import { resolveAppDir, resolveAppLogPath, sanitizeAppId } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { readTextIfThere } from '../core/read-text.ts';
import { healthFrom } from './health-rules.ts';

type HealthChangeListener = (event: HealthChangeEvent) => void;

const recomputeDelayMs = 5_000;

/** Maintains `app-health.json` next to each app's page and reports health status changes. */
export class AppHealthMonitor {
  private listeners: readonly HealthChangeListener[] = [];
  private readonly pending = new Map<string, NodeJS.Timeout>();
  private readonly lastStatuses = new Map<string, AppHealthStatus>();

  /** Returns a function that removes the listener. */
  onStatusChange(listener: HealthChangeListener): () => void {
    this.listeners = [...this.listeners, listener];
    return () => {
      this.listeners = this.listeners.filter((other) => other !== listener);
    };
  }

  /** Debounced: all calls within the delay share one recompute. */
  scheduleRecompute(appId: string): void {
    const id = sanitizeAppId(appId);
    if (this.pending.has(id)) return;
    const timer = setTimeout(() => this.runPending(id, 'recompute'), recomputeDelayMs);
    timer.unref();
    this.pending.set(id, timer);
  }

  /** Null for an app without a log of runtime errors. */
  async recomputeNow(appId: string): Promise<AppHealth | null> {
    const id = sanitizeAppId(appId);
    const health = await withContainerLock(id, () => computeAndStore(id));
    if (health) this.notifyStatusChange(id, health);
    return health;
  }

  async flushAll(): Promise<void> {
    for (const id of [...this.pending.keys()]) await this.runPending(id, 'flushAll recompute');
  }

  /** The last snapshot, null for an app without one. */
  async read(appId: string): Promise<AppHealth | null> {
    const text = await readTextIfThere(healthPath(appId));
    return text === undefined ? null : JSON.parse(text);
  }

  private async runPending(id: string, what: string): Promise<void> {
    clearTimeout(this.pending.get(id));
    this.pending.delete(id);
    try {
      await this.recomputeNow(id);
    } catch (error) {
      console.warn(`[app-health] ${what} failed for ${id}:`, (error as Error).message);
    }
  }

  private notifyStatusChange(appId: string, snapshot: AppHealth): void {
    const previous = this.lastStatuses.get(appId) ?? 'unknown';
    const current = snapshot.status;
    this.lastStatuses.set(appId, current);
    if (previous === current || (previous === 'unknown' && current === 'healthy')) return;
    for (const listener of this.listeners) {
      try {
        listener({ appId, previous, current, snapshot });
      } catch (error) {
        console.warn('[app-health] listener threw:', error);
      }
    }
  }
}

async function computeAndStore(id: string): Promise<AppHealth | null> {
  const log = await readTextIfThere(resolveAppLogPath(id, 'runtime-errors'));
  if (log === undefined) return null;
  const health = healthFrom(log, Date.now());
  // Creating the branch would record that the app has no main copy, which an older layout does have.
  if (!findUnmigratedDir(id)) await ensureAppBranchDir(id);
  await atomicWrite(healthPath(id), JSON.stringify(health, null, 2));
  return health;
}

function healthPath(appId: string): string {
  return join(findUnmigratedDir(appId) ?? resolveAppDir(appId), 'app-health.json');
}

/** The folder of the app's page, while its container still has an older layout. */
function findUnmigratedDir(appId: string): string | undefined {
  const served = resolveAppRuntimeDir(appId, 'branch');
  return served?.layout === 'split' ? undefined : served?.dir;
}
