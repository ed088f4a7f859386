// What the native marketplace pages show. The service owns the data: every action reads it again.
import { create } from 'zustand';
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import type { Failure } from '../../contracts/ipc/index.ts';
import type {
  MarketplaceConfigPatch,
  MarketplaceConfigSnapshot,
} from '../../contracts/ipc/marketplace.ts';
import { ensureVersionGreater } from '../../contracts/marketplace/next-version.ts';
import {
  buildDecisionRequest,
  buildReleaseRequest,
  type ReleaseDetails,
} from '../../contracts/marketplace/publish-requests.ts';
import {
  type MarketFamily,
  type MarketListing,
  type MarketplaceInstallProgress,
  type MarketplaceInstallRequest,
  type MarketRelease,
  type MarketVariant,
  type PublishDecision,
  type PublishDecisionRequest,
  type PublisherReleaseRow,
  targetOfDecision,
} from '../../contracts/marketplace/records.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { t } from './translate.ts';

export type MarketplaceConfig = Omit<MarketplaceConfigSnapshot, 'device_id'>;

export interface FamilyDetail {
  family: MarketFamily;
  variants: MarketVariant[];
  /** Newest first. Empty for a variant whose releases could not be read. */
  releasesByVariant: ReadonlyMap<string, MarketRelease[]>;
}

interface PublishDraftState {
  request: PublishDecisionRequest | null;
  pending: boolean;
  decision: PublishDecision | null;
  error: string | null;
}

interface MarketplaceState {
  config: MarketplaceConfig | null;
  listings: MarketListing[];
  listingsLoading: boolean;
  listingsError: string | null;
  publisherReleases: PublisherReleaseRow[];
  /** The service has refused the stored token. */
  isSessionExpired: boolean;
  /** Stays while another family loads. */
  familyDetail: FamilyDetail | null;
  familyDetailError: string | null;
  publishDraft: PublishDraftState;
  /** By release id. A release is listed exactly while it is being installed. */
  installProgress: ReadonlyMap<string, MarketplaceInstallProgress>;
  /** Of installs whose page the user had left. */
  unseenInstallFailures: readonly InstallFailure[];
}

export interface InstallFailure {
  familyId: string;
  appId: string;
  error: string;
}

const INITIAL_PUBLISH_DRAFT = { request: null, pending: false, decision: null, error: null };
export const INSTALL_COMPLETE_DWELL_MS = 650;

export const useMarketplaceStore = create<MarketplaceState>()(() => ({
  config: null,
  listings: [],
  listingsLoading: false,
  listingsError: null,
  publisherReleases: [],
  isSessionExpired: false,
  familyDetail: null,
  familyDetailError: null,
  publishDraft: INITIAL_PUBLISH_DRAFT,
  installProgress: new Map(),
  unseenInstallFailures: [],
}));
const { getState: get, setState: set } = useMarketplaceStore;

/** Makes one request. A missing desktop or a failed call is a failure like any other. */
export async function askMarketplace<Reply>(
  request: (api: DesktopApi) => Promise<Reply> | undefined,
): Promise<Reply | Failure> {
  try {
    const api = desktopAPI();
    const reply = api && (await request(api));
    return reply ?? { ok: false, error: 'marketplace-store: window.desktopAPI not available' };
  } catch (error) {
    return { ok: false, error: messageOf(error) || 'unknown error' };
  }
}

/** Whether an error text means that the publisher must sign in, for the first time or again. */
export function isTokenError(error: string): boolean {
  if (/token not set|unauthorized|过期|未绑定/i.test(error)) return true;
  return /token|sign-in/i.test(error) && /invalid|expired|missing/i.test(error);
}

export async function refreshConfig(): Promise<void> {
  const reply = await askMarketplace((api) => api.marketplaceGetConfig?.());
  if (!reply.ok) return;
  const { ok: _ok, device_id: _deviceId, ...config } = reply;
  const before = get().config;
  const isOtherAccount = before !== null && before.username !== config.username;
  set({ config, ...(isOtherAccount && { publisherReleases: [] }) });
}

export async function updateConfig(patch: MarketplaceConfigPatch) {
  const reply = await askMarketplace((api) => api.marketplaceSetConfig?.(patch));
  await refreshConfig();
  return reply;
}

/** Only the newest read of each kind may write its answer. */
const newest = { listings: 0, family: 0 };

export async function refreshListings(): Promise<void> {
  const read = ++newest.listings;
  set({ listingsLoading: true, listingsError: null });
  const reply = await askMarketplace((api) => api.marketplaceListFamilies?.());
  if (read !== newest.listings) return;
  const outcome = reply.ok
    ? { listings: reply.items }
    : { listingsError: reply.error || 'unknown error' };
  set({ ...outcome, listingsLoading: false });
}

export async function refreshPublisherReleases(): Promise<void> {
  const reply = await askMarketplace((api) => api.marketplacePublisherReleases?.());
  if (reply.ok) set({ publisherReleases: reply.releases, isSessionExpired: false });
  else if (isTokenError(reply.error)) set({ publisherReleases: [], isSessionExpired: true });
}

export async function readFamily(familyId: string) {
  const reply = await askMarketplace((api) => api.marketplaceGetFamily?.(familyId));
  if (!reply.ok) return reply;
  const { family, variants = [] } = reply;
  if (!family) return { ok: false as const, error: '' };
  const releasesByVariant = new Map<string, MarketRelease[]>();
  for (const { variant_id } of variants) {
    const list = await askMarketplace((api) => api.marketplaceGetVariantReleases?.(variant_id));
    releasesByVariant.set(variant_id, (list.ok && list.releases) || []);
  }
  return { ok: true as const, detail: { family, variants, releasesByVariant } };
}

export async function loadFamily(familyId: string): Promise<void> {
  const read = ++newest.family;
  set({ familyDetailError: null });
  const reply = await readFamily(familyId);
  if (read !== newest.family) return;
  if (reply.ok) set({ familyDetail: reply.detail });
  else set({ familyDetailError: reply.error || 'family not found' });
}

export const isReleaseAvailable = async (releaseId: string) =>
  (await askMarketplace((api) => api.marketplaceGetRelease?.(releaseId))).ok;

export async function removeFamily(familyId: string) {
  const reply = await askMarketplace((api) => api.marketplaceRemoveFamily?.(familyId));
  if (reply.ok) {
    set({
      listings: get().listings.filter(({ family }) => family.family_id !== familyId),
      publisherReleases: get().publisherReleases.filter((row) => row.family_id !== familyId),
    });
  }
  return reply;
}

export async function install(request: MarketplaceInstallRequest) {
  const { release_id } = request;
  const show = (progress: MarketplaceInstallProgress | undefined) => {
    const installProgress = new Map(get().installProgress);
    if (progress) installProgress.set(release_id, progress);
    else installProgress.delete(release_id);
    set({ installProgress });
  };
  const unsubscribe = desktopAPI()?.onMarketplaceInstallProgress?.((progress) => {
    if (progress.release_id === release_id) show(progress);
  });
  show({ release_id, phase: 'download', percent: 0, message: t('marketBrowse.preparingDownload') });
  const reply = await askMarketplace((api) => api.marketplaceInstall?.(request));
  unsubscribe?.();
  if (reply.ok) {
    show({ release_id, phase: 'done', percent: 100, message: t('marketBrowse.installDone') });
    await new Promise((resolve) => setTimeout(resolve, INSTALL_COMPLETE_DWELL_MS));
  }
  show(undefined);
  return reply;
}

/** Keeps the failure until the marketplace has shown it. */
export function noteInstallFailure(failure: InstallFailure): void {
  set({ unseenInstallFailures: [...get().unseenInstallFailures, failure] });
}

export const forgetInstallFailures = () => set({ unseenInstallFailures: [] });

interface PublishInput extends ReleaseDetails {
  appId: string;
  version: string;
  /** Whether the user chose it. Any other may be raised. */
  isVersionTyped: boolean;
}

let lastPublish: Promise<unknown> = Promise.resolve();

/** One app at a time: the main process keeps only the package that it has packed last. */
export function publishLocalApp(input: PublishInput) {
  const publishing = lastPublish.then(() => publish(input));
  lastPublish = publishing.catch(() => {});
  return publishing;
}

/** The lineage comes from the packed manifest, because the shell's copy of it may have none. */
async function publish({ appId, isVersionTyped, ...input }: PublishInput) {
  let decided = await packAndDecide(appId, input.version);
  if (!decided.ok) return decided;
  if (!isVersionTyped && decided.decision.kind === 'create_release') {
    // Only the service still knows the releases of an app that was delisted.
    const version = ensureVersionGreater(input.version, decided.decision.previous_version);
    if (version !== input.version) decided = await packAndDecide(appId, version);
    if (!decided.ok) return decided;
  }

  const { packed, decision } = decided;
  const { version } = packed;
  const context = { ...input.context, ...authorFields() };
  const request = buildReleaseRequest(appId, packed, decision, { ...input, context });
  const created = await askMarketplace((api) => api.marketplacePublishCreateRelease?.({ request }));
  cancelPublish();
  if (!created.ok) return created;

  const { release } = created;
  await recordPublish({
    appId,
    version,
    sha256: packed.sha256,
    ...targetOfDecision(decision),
    release_id: release.release_id,
  });
  void refreshListings();
  return { ok: true as const, release, decision, version };
}

async function packAndDecide(appId: string, version: string) {
  const reply = await askMarketplace((api) => api.marketplacePreparePackage?.(appId, { version }));
  if (!reply.ok) return reply;
  // The service judges the version as it was typed; packing replaces an empty one.
  const packed = { ...reply, version };
  const decided = await startPublish(buildDecisionRequest(appId, packed));
  return decided.ok ? { ...decided, packed } : decided;
}

async function startPublish(request: PublishDecisionRequest) {
  const draft = { ...INITIAL_PUBLISH_DRAFT, request };
  set({ publishDraft: { ...draft, pending: true } });
  const reply = await askMarketplace((api) => api.marketplacePublishDecide?.(request));
  set({
    publishDraft: {
      ...draft,
      ...(reply.ok ? { decision: reply.decision } : { error: reply.error }),
    },
  });
  return reply;
}

const cancelPublish = () => set({ publishDraft: INITIAL_PUBLISH_DRAFT });

function authorFields() {
  const { config } = get();
  return {
    author_display_name: config?.user_display_name || undefined,
    author_username: config?.username || undefined,
    author_email: config?.email || undefined,
    author_phone_masked: config?.phone_masked || undefined,
  };
}

interface PublishedRelease {
  appId: string;
  version: string;
  sha256: string;
  family_id?: string;
  variant_id?: string;
  release_id?: string;
}

/** Notes what was published, and has the app follow its variant. The release stands if this fails. */
export async function recordPublish(published: PublishedRelease): Promise<void> {
  const { appId, version, sha256, family_id, variant_id, release_id } = published;
  const requests = [
    askMarketplace((api) => api.marketplaceSavePublishRecord?.(appId, version, sha256)),
  ];
  if (family_id && variant_id && release_id) {
    const subscription = { app_id: appId, version, family_id, variant_id, release_id };
    requests.push(askMarketplace((api) => api.marketplaceUpdateSubscription?.(subscription)));
  }
  for (const reply of await Promise.all(requests)) {
    if (!reply.ok)
      console.warn(`[marketplace] could not record the release of ${appId}:`, reply.error);
  }
}
