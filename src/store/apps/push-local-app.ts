// Makes an active app of a package that exists only in this page, such as an imported JSON package.
import { validatePackageSetup } from '../../../contracts/sharing/validate-setup.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useBuildProgress } from '../build-progress.ts';
import { ensureDnaIdentity } from '../lineage.ts';
import {
  appIdOf,
  appNameOf,
  emptyPrompt,
  type KivoAppEntry,
  type KivoAppPackage,
  upsertApp,
  withPackage,
} from './app-entry.ts';
import { failureOf, loadAppHtml, toJsonFile } from './app-files.ts';
import { customNames, tombstones } from './app-storage.ts';
import { useAppStore } from './app-store.ts';

export type PackageRecord = Pick<KivoAppPackage, 'manifest'> & Partial<KivoAppPackage>;

let lastPushTime = 0;

/** Lists the app once its files are there, and rejects if they can't be written. */
export async function pushLocalApp(record: PackageRecord): Promise<void> {
  const appId = record.manifest.id;
  if (!appId) return console.warn('[app-store] pushLocalApp: missing manifest.id');
  const previous = useAppStore.getState().getApp(appId);
  const app = buildEntry(record, previous);
  const warnings = record.setup ? validatePackageSetup(record.setup, record.html) : [];
  if (warnings.length > 0) {
    console.warn(`[app-store] Setup v2 validation warnings for ${appId}:`, warnings);
  }
  if (record.html) await writeFiles(record, record.html, app.package.meta);

  tombstones.delete(appId);
  const store = useAppStore.getState();
  useAppStore.setState({ apps: upsertApp(store.apps, app) });
  store.removePendingApp(appId);
  if (previous) store.addUpdateBadge(appId);
  else store.addNewBadge(appId);
  useBuildProgress.getState().setDone('kivoagent', appId);
  console.log(`[app-store] pushLocalApp: ${appId} (${appNameOf(app, 'en')})`);
  if (!record.html) await loadPage(app);
}

function buildEntry(record: PackageRecord, previous: KivoAppEntry | undefined): KivoAppEntry {
  const { html, code, prompt = emptyPrompt(), setup, session, devlog, lifecycle } = record;
  const name = customNames.get(record.manifest.id) ?? record.manifest.name;
  const manifest = { ...record.manifest, name };
  const meta = { ...ensureDnaIdentity(record.meta) };
  // Views notice an update by its time, so two pushes never share one.
  lastPushTime = Math.max(Date.now(), lastPushTime + 1);
  const updatedAt = new Date(lastPushTime).toISOString();
  return {
    package: { manifest, html, code, prompt, setup, session, devlog, meta, lifecycle },
    status: 'active',
    installedAt: previous?.installedAt || updatedAt,
    updatedAt,
  };
}

/**
 * `setup` marks the sensitive values in the page, which an export must leave out. The prompt is what
 * the next export tells about the app.
 */
async function writeFiles(
  { manifest, setup, prompt }: PackageRecord,
  html: string,
  meta: KivoAppPackage['meta'],
): Promise<void> {
  const writing = desktopAPI()?.appHtmlWrite?.(
    manifest.id,
    html,
    toJsonFile({ manifest, meta }),
    setup && toJsonFile(setup),
    prompt && toJsonFile({ ...meta, prompt }),
  );
  const error = await failureOf(`pushLocalApp: writing the files of ${manifest.id}`, writing);
  if (error) throw new Error(error);
}

async function loadPage(app: KivoAppEntry): Promise<void> {
  const html = await loadAppHtml(appIdOf(app));
  const { apps } = useAppStore.getState();
  // A later push may have replaced the entry.
  if (html && apps.includes(app)) {
    useAppStore.setState({ apps: upsertApp(apps, withPackage(app, { html })) });
  }
}
