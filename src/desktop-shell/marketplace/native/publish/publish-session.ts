// The state of the publish page, and what its cards can do.
import { createStore } from 'zustand';
import type { PublishRecord } from '../../../../../contracts/ipc/marketplace.ts';
import { resolveLocalizedString, toEngineLocale } from '../../../../../contracts/locales.ts';
import type { PublisherReleaseRow } from '../../../../../contracts/marketplace/records.ts';
import { ownValue } from '../../../../../contracts/records.ts';
import { desktopAPI } from '../../../../desktop-api.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../../../store/apps/app-entry.ts';
import {
  askMarketplace,
  publishLocalApp,
  refreshPublisherReleases,
  removeFamily,
} from '../../../../store/marketplace-store.ts';
import { t } from '../../../../store/translate.ts';
import { useUIStore } from '../../../../store/ui/ui-store.ts';
import { bumpPatch, successMessage } from './publish-rules.ts';

type PublishStatus =
  | { kind: 'publishing' | 'delisting' }
  | { kind: 'success'; message: string }
  | { kind: 'error'; error: string };

export interface AppPublishState {
  canPublish: boolean;
  /** Why it cannot be published. */
  reason?: string;
  record?: PublishRecord;
  hasChanges?: boolean;
  /** The user's texts; missing until they are edited or filled in. */
  version?: string;
  changelog?: string;
  status?: PublishStatus;
}

export type PublishTab = 'unpublished' | 'published';

interface PublishSessionState {
  tab: PublishTab;
  /** By app id. An app is missing until it has been checked. */
  apps: ReadonlyMap<string, AppPublishState>;
}

/**
 * The last version of each app that was delisted since the shell has loaded. Nobody else tells it
 * before the app is published again.
 */
const delistedVersions = new Map<string, string>();

class PublishSession {
  readonly state = createStore<PublishSessionState>(() => ({
    tab: 'unpublished',
    apps: new Map(),
  }));

  async check(appIds: readonly string[]): Promise<void> {
    const records = await readRecords();
    await Promise.all(appIds.map((appId) => this.#check(appId, ownValue(records, appId))));
  }

  /** Forgets all but the work in progress: the next visit shows how that has ended. */
  leave(): void {
    const { apps } = this.state.getState();
    const isAtWork = ({ status }: AppPublishState) =>
      status?.kind === 'publishing' || status?.kind === 'delisting';
    const kept = new Map([...apps].filter(([, state]) => isAtWork(state)));
    this.state.setState({ tab: 'unpublished', apps: kept });
  }

  update(appId: string, fields: Partial<AppPublishState>): void {
    const apps = new Map(this.state.getState().apps);
    apps.set(appId, { canPublish: false, ...apps.get(appId), ...fields });
    this.state.setState({ apps });
  }

  /** Fills in the texts that are still missing. An update gets the version after `published`. */
  async propose(app: KivoAppEntry, published?: string): Promise<void> {
    const appId = appIdOf(app);
    const previous = published ?? delistedVersions.get(appId);
    const currentVersion = previous ? bumpPatch(previous) : (app.package.manifest.version ?? '');
    if (previous && !this.#of(appId)?.version) this.update(appId, { version: currentVersion });
    if (this.#of(appId)?.changelog !== undefined) return;
    this.update(appId, { changelog: '' });
    // Every installed app gets a DNA id, so having one does not make this an update.
    const context = { hasDna: Boolean(published), currentVersion };
    const reply = await askMarketplace((api) => api.marketplaceGenerateChangelog?.(appId, context));
    // The user may have started typing meanwhile, or left the page.
    if (reply.ok && this.#of(appId)?.changelog === '')
      this.update(appId, { changelog: reply.changelog });
  }

  /** Answers whether the release was created. */
  async publish(app: KivoAppEntry): Promise<boolean> {
    const appId = appIdOf(app);
    const { manifest } = app.package;
    const { version = manifest.version ?? '', changelog = '', status } = this.#of(appId) ?? {};
    if (status?.kind === 'publishing') return false;
    this.update(appId, { status: { kind: 'publishing' } });
    const capabilities = manifest.capabilities ?? [];
    const context = await describe(app);
    const isVersionTyped = version !== (manifest.version ?? '');
    const details = { changelog, capabilities, context };
    const reply = await publishLocalApp({ appId, version, isVersionTyped, ...details });
    if (!reply.ok) {
      this.update(appId, { status: { kind: 'error', error: reply.error } });
      return false;
    }
    await refreshPublisherReleases();
    this.update(appId, {
      status: { kind: 'success', message: successMessage(reply.decision, t) },
      record: { version: reply.version, published_at: new Date().toISOString() },
      hasChanges: false,
      version: undefined,
      changelog: undefined,
    });
    this.state.setState({ tab: 'published' });
    return true;
  }

  async delist(appId: string, { family_id, version }: PublisherReleaseRow): Promise<void> {
    this.update(appId, { status: { kind: 'delisting' } });
    const reply = await removeFamily(family_id);
    if (!reply.ok) return this.update(appId, { status: { kind: 'error', error: reply.error } });
    delistedVersions.set(appId, version);
    await askMarketplace((api) => api.marketplaceDeletePublishRecord?.(appId));
    this.update(appId, { status: undefined, record: undefined });
  }

  async #check(appId: string, record: PublishRecord | undefined): Promise<void> {
    const [check, changes] = await Promise.all([
      askMarketplace((api) => api.marketplaceCanPublish?.(appId)),
      record && askMarketplace((api) => api.marketplaceHasUnpublishedChanges?.(appId)),
    ]);
    this.update(appId, {
      canPublish: 'can_publish' in check && check.can_publish,
      reason: 'error' in check ? check.error : check.reason,
      record,
      hasChanges: changes && 'changed' in changes && changes.changed,
    });
  }

  #of(appId: string): AppPublishState | undefined {
    return this.state.getState().apps.get(appId);
  }
}

export const publishSession = new PublishSession();
export type { PublishSession };

async function readRecords(): Promise<Record<string, PublishRecord>> {
  return (
    (await desktopAPI()
      ?.marketplaceGetPublishRecords?.()
      .catch(() => undefined)) ?? {}
  );
}

/** How the marketplace presents the app. An icon that is a file is read by the main process. */
async function describe(app: KivoAppEntry) {
  const { locale } = useUIStore.getState();
  const { icon_svg, color, description, summary } = app.package.manifest;
  const reply = icon_svg
    ? undefined
    : await askMarketplace((api) => api.marketplaceReadIcon?.(appIdOf(app)));
  const file = reply?.ok ? reply : undefined;
  return {
    title: appNameOf(app, locale),
    description: resolveLocalizedString(description ?? summary, toEngineLocale(locale)),
    icon_svg: icon_svg || file?.icon_svg || '',
    icon_color: color || file?.icon_color || '',
  };
}
