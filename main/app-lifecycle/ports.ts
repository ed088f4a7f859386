import type { UpdateSource } from '../../contracts/install/update-state.ts';
import type { DataOwner } from '../app-index/tombstones.ts';
import { definePorts } from '../core/ports.ts';

/** What reloading and deleting an app need from the app view manager. */
interface ReloadableAppViews {
  /** Makes the app's next load read its page from disk. */
  invalidateAppLoadCache(appId: string): void;
  /** Reloads the app's entry page, with what the user has typed; false when the app has no view. */
  reloadWithState(appId: string): Promise<boolean>;
  /** The managed view that a page belongs to. */
  findByWebContentsId(pageId: number): object | undefined;
}

export interface DeletionStep {
  name: string;
  run(appId: string): unknown;
}

export const appLifecyclePorts = definePorts<{
  findAppViews(): ReloadableAppViews | undefined;
  /** Ingests the domain knowledge of an app whose manifest was just written. */
  takeDomainSeed(appId: string, seed: Record<string, unknown>): unknown;
  /** Stop whatever uses the app's files: on some systems an open file blocks their removal. */
  beforeDelete: readonly DeletionStep[];
  /** Remove what other subsystems have stored about the app. */
  afterDelete: readonly DeletionStep[];
  findUpdateSource(appId: string): UpdateSource | undefined;
  /** Remembers who owns the data that stay for a reinstall. */
  markDeleted(appId: string, owner: DataOwner): void;
}>({
  findAppViews: () => undefined,
  takeDomainSeed: () => {},
  beforeDelete: [],
  afterDelete: [],
  findUpdateSource: () => undefined,
  markDeleted: () => {},
});
