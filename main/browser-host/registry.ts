// The tab groups of all browser-style apps, by app id.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { isRecord } from '../../contracts/records.ts';
import { allowedCapabilities } from '../app-access/allowed-capabilities.ts';
import { findAnswer } from '../app-access/answers.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { appAccessPorts } from '../app-access/ports.ts';
import type { AppManifest } from '../app-content/served-folder.ts';
import { requireConsent } from '../app-views/require-consent.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { extractPartitionId } from '../partitions/persistent-partitions.ts';
import { installWillDownloadHandler } from './downloads.ts';
import { applyPartitionPermissionPolicy, type BrowserAppRights } from './permissions.ts';
import { applyBrowserProfileRuntime } from './profile.ts';
import { TabGroup } from './tab-group.ts';
import { resolveBrowserWebviewUrl } from './url-rules.ts';

const OPENS_WEBSITES = 'host.embedded_webview';
const groups = new Map<string, TabGroup>();
/** By the app's own page. */
const rights = new WeakMap<Page, BrowserAppRights>();

export const findTabGroup = (appId: string | undefined) => groups.get(appId ?? '');

const findTabOf = (page: Page | undefined) =>
  groups
    .values()
    .map((group) => group.findTabOf(page))
    .find((tab) => tab !== undefined);

function findRights(page: Page): BrowserAppRights | undefined {
  const group = groups.values().find((one) => one.findTabOf(page));
  return rights.get(group?.shell.page ?? page);
}

/** Called for each load of the app's page. The tabs of an earlier load are closed. */
export function registerBrowserApp(shell: AppViewEntry, manifest: AppManifest): void {
  const { session, isDestroyed } = shell.page;
  const partitionId = extractPartitionId(session.partition);
  const config = manifest.webview_config;
  if (isDestroyed || !partitionId || !isRecord(config)) return;
  const isAllowed = (capability: string) => getAppPermissions().isAllowed(shell.appId, capability);
  rights.set(shell.page, { capabilities: manifest.capabilities, isAllowed });
  applyPartitionPermissionPolicy(session, findRights);
  applyBrowserProfileRuntime(session);
  installWillDownloadHandler(session, findTabOf);

  groups.get(shell.appId)?.dispose();
  groups.delete(shell.appId);
  // Without it, or until the user agrees to it, the page runs without tabs, as in a preview.
  const declared = declaredCapabilities(manifest) ?? [];
  if (!allowedCapabilities(shell.appId, declared).includes(OPENS_WEBSITES)) return;
  if (!findAnswer(shell.appId, OPENS_WEBSITES)) {
    const reload = () => appAccessPorts.reloadPages(shell.appId);
    return void requireConsent(shell, OPENS_WEBSITES).then(reload, () => {});
  }
  const defaultUrl = resolveBrowserWebviewUrl(config.default_url);
  const agentAllowlist = config.agent_allowlist ?? [];
  groups.set(shell.appId, new TabGroup(shell, { partitionId, defaultUrl, agentAllowlist }));
}

/** Does nothing if another view of the app has registered since. */
export function unregisterBrowserApp(shell: AppViewEntry): void {
  const group = groups.get(shell.appId);
  if (group?.shell !== shell) return;
  groups.delete(shell.appId);
  group.dispose();
}
