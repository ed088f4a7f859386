// Builds the list entry of one app from the copy that the shell shows.
import { readdirSync, readFileSync, statSync } from 'node:fs';
import type { AppPrompt, ScannedAppEntry } from '../../contracts/ipc/apps-index.ts';
import {
  readJsonRecord,
  readKivoJson,
  readV2Manifest,
} from '../../contracts/package/app-dir-reader.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { isText } from '../../contracts/records.ts';
import { isPrompt, promptOfDna } from '../../contracts/sharing/prompt-dna.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { getAppContainerDir, resolveAppLogPath, resolveInside } from '../app-home/app-paths.ts';
import { backfillManifest } from './backfill.ts';
import { appIndexPorts } from './ports.ts';

type JsonRecord = Record<string, unknown>;

/** Undefined for a container without a manifest or without its entry page, such as a draft. */
export function scanOneApp(appId: string): ScannedAppEntry | undefined {
  const folder = resolveAppRuntimeDirPath(appId) ?? getAppContainerDir(appId);
  // Most optional files are absent, and one listing is cheaper than failing to open each of them.
  const present = new Set(readdirSync(folder));
  const read = (name: string) => (present.has(name) ? readOptional(folder, name) : undefined);

  const legacy = present.has('kivo.json') ? readKivoJson(folder) : undefined;
  const stored = readV2Manifest(folder) ?? legacy?.manifest ?? readBranchManifest(appId);
  if (!stored) return undefined;

  const entry = isText(stored.entry) ? stored.entry : 'index.html';
  const pagePath = resolveInside(folder, entry);
  const page = pagePath ? statSync(pagePath, { throwIfNoEntry: false }) : undefined;
  if (!page) console.warn(`[apps-index] skipping ${appId}: entry file missing (${entry})`);
  if (!pagePath || !page?.isFile()) return undefined;

  const manifest = { ...backfillManifest(stored, folder, pagePath), id: idOf(stored, appId) };
  const session = read('session.json');
  const optional = {
    setup: read('setup.json'),
    session,
    devlog: read('devlog.json'),
    meta: withUpdateDiagnostic(legacy?.meta, appId),
    lifecycle: legacy?.lifecycle,
  };
  return {
    appId,
    package: {
      manifest,
      prompt: promptOfDna(read('dna.json')) ?? promptOfSession(session),
      ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value)),
    },
    status: 'active',
    ...readLifecycleTimestamps(appId),
  };
}

/** Stands in for a damaged manifest of the stable copy, or the app would vanish from the list. */
function readBranchManifest(appId: string): JsonRecord | undefined {
  const folder = resolveAppRuntimeDirPath(appId, 'branch');
  return folder ? readV2Manifest(folder) : undefined;
}

function readOptional(folder: string, name: string): JsonRecord | undefined {
  try {
    return readJsonRecord(folder, name);
  } catch {
    return undefined;
  }
}

/** The shell addresses an app by its manifest's id, so a short id takes its installed form. */
function idOf(manifest: JsonRecord, appId: string): string {
  const id = [manifest.id, manifest.appId].find(isText) ?? appId;
  return normalizeV2IdToV1AppId(id) === appId ? appId : id;
}

function promptOfSession(session: JsonRecord | undefined): AppPrompt {
  const goal = isText(session?.original_intent) ? session.original_intent : '';
  return [session?.prompt, session].find(isPrompt) ?? { seed: { goal }, current: { goal } };
}

function withUpdateDiagnostic(meta: JsonRecord | undefined, appId: string) {
  const state = appIndexPorts.readAppUpdateState(appId);
  if (!state?.last_check_error) return meta;
  const update_diagnostic = {
    app_id: appId,
    installed_version: state.installed_version,
    last_check_error: state.last_check_error,
    update_source_type: state.update_source.type,
  };
  return { ...meta, update_diagnostic };
}

/**
 * Older versions installed packages without a record. The container's age stands in, so that such an
 * app doesn't look new at every start.
 */
function readLifecycleTimestamps(appId: string): { installedAt: string; updatedAt: string } {
  const events = readInstallEvents(appId);
  const installedAt =
    events.find(({ event_type }) => event_type === 'installed')?.ts ??
    statSync(getAppContainerDir(appId)).birthtime.toISOString();
  // The shell reloads an open app by this time, so an update counts in any case.
  const times = [installedAt, ...events.map(({ ts }) => ts)].sort();
  return { installedAt, updatedAt: times.at(-1) ?? installedAt };
}

function readInstallEvents(appId: string): { event_type: string; ts: string }[] {
  let log: string;
  try {
    log = readFileSync(resolveAppLogPath(appId, 'lifecycle'), 'utf8');
  } catch {
    return [];
  }
  return log.split('\n').flatMap((line) => {
    // The log mostly holds other events, which aren't worth parsing.
    if (!/"(?:installed|updated)"/.test(line)) return [];
    try {
      const { event_type, ts } = JSON.parse(line);
      const isInstall = event_type === 'installed' || event_type === 'updated';
      return isInstall && isText(ts) ? [{ event_type, ts }] : [];
    } catch {
      return [];
    }
  });
}
