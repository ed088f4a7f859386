// Everything that an app holds open. A handle ends with the document that opened it.
import { DeviceError } from '../../contracts/app-bridge/device-result.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { DeviceCall } from './device-call.ts';

const maxHandlesPerKind = 64;
const releasesByApp = new Map<string, Set<() => unknown>>();

export const hasOpenHandles = (appId: string) => Boolean(releasesByApp.get(appId)?.size);

export function closeAppHandles(appId: string): void {
  for (const release of releasesByApp.get(appId) ?? []) release();
  releasesByApp.delete(appId);
}

export function closeAllHandles(): void {
  for (const appId of releasesByApp.keys()) closeAppHandles(appId);
}

/** The handles of one kind. Another app's handle is treated like an unknown one. */
export class Handles<T> {
  readonly #entries = new Map<string, { appId: string; value: T; release(): unknown }>();

  /** If the handle can't be kept, it is closed before this throws. */
  add({ appId, frame }: DeviceCall, id: string, value: T, close: () => unknown): void {
    const closeQuietly = () =>
      Promise.try(close).catch((error) =>
        console.warn(`[device-broker] closing ${id} failed: ${messageOf(error)}`),
      );
    // The page may have gone while a prompt was open.
    if (!frame.isAlive() || this.listOf(appId).length >= maxHandlesPerKind) {
      void closeQuietly();
      throw new DeviceError('LIMIT_EXCEEDED', `At most ${maxHandlesPerKind} may be open at once`);
    }
    const releases = releasesByApp.get(appId) ?? new Set();
    const release = () => {
      if (!releases.delete(release)) return undefined;
      this.#entries.delete(id);
      stopWatching();
      return closeQuietly();
    };
    const stopWatching = frame.onGone(release);
    releasesByApp.set(appId, releases.add(release));
    this.#entries.set(id, { appId, value, release });
  }

  ownerOf(id: string): string | undefined {
    return this.#entries.get(id)?.appId;
  }

  find(appId: string, id: string): T | undefined {
    return this.ownerOf(id) === appId ? this.#entries.get(id)?.value : undefined;
  }

  get(appId: string, id: string): T {
    const value = this.find(appId, id);
    if (value === undefined) throw new DeviceError('UNKNOWN_HANDLE', `Handle ${id} gone`);
    return value;
  }

  listOf(appId: string): T[] {
    return [...this.#entries.values()].filter((one) => one.appId === appId).map((one) => one.value);
  }

  /** For what the app may want to open again at once. */
  async closeAndWait(appId: string, id: string): Promise<void> {
    if (this.ownerOf(id) === appId) await this.#entries.get(id)?.release();
  }

  close(appId: string, id: string): boolean {
    if (this.ownerOf(id) !== appId) return false;
    this.#entries.get(id)?.release();
    return true;
  }
}
