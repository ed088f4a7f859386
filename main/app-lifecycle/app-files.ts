// Page, manifest and session of an app, as the shell reads and writes them.
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { isRecord } from '../../contracts/records.ts';
import { ensureAppBranchDir } from '../app-branch/ensure-branch.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import {
  type AppMode,
  getActiveAppMode,
  getAppContainerDir,
  resolveAppDir,
} from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { resolveIncomingPreview } from '../app-home/incoming-previews.ts';
import { buildUpdatedKivoJsonPayload, KIVO_JSON, manifestOf } from '../app-home/kivo-json.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { deleteApp } from './delete-app.ts';
import { appLifecyclePorts } from './ports.ts';

export function registerAppFileIPC(): void {
  const ok = { ok: true } as const;
  handle('app-html:write', async (...files) => {
    await writeAppPage(...files);
    return ok;
  });
  handle('app-manifest:write', async (appId, manifest) => {
    await writeAppManifest(appId, manifest);
    return ok;
  });
  handleOrReject('app-html:read', readAppPage);
  handleOrReject('app-session:read', readAppSession);
  handle('app-session:write', async (appId, session) => {
    await withContainerLock(appId, async () => {
      await mkdir(getAppContainerDir(appId), { recursive: true });
      await atomicWrite(sessionPath(appId), session);
    });
    return ok;
  });
  handle('app-html:delete', async (appId) => {
    await deleteApp(appId);
    return ok;
  });
}

/** The folder from which an app's page is read; the page may not exist. */
function getAppReadDir(appId: string, mode: AppMode = getActiveAppMode(appId)): string {
  return (
    resolveIncomingPreview(appId) ??
    resolveAppRuntimeDirPath(appId, mode) ??
    resolveAppDir(appId, mode)
  );
}

function getAppHtmlPath(appId: string): string {
  return join(getAppReadDir(appId), 'index.html');
}

async function readAppPage(appId: string): Promise<string | null> {
  try {
    const path = getAppHtmlPath(appId);
    const isThere = existsSync(path);
    if (process.env.KIVO_VERBOSE_RENDERER_LOGS === '1') {
      console.log(`[app-html:read] ${appId} ${path} exists=${isThere}`);
    }
    return isThere ? await readFile(path, 'utf8') : null;
  } catch (error) {
    console.error(`[app-html:read] ${appId} failed:`, error);
    return null;
  }
}

async function writeAppPage(
  appId: string,
  html: string,
  manifest?: string,
  setup?: string,
  dna?: string,
): Promise<void> {
  // The shell only writes whole packages of the older format, which may replace an installed app. A
  // run that still changed that app would undo the package with its own work.
  await stopAppWork(appId, 'install');
  const { archiveBeforeOverwrite } = await import('../install/archive.ts');
  await withContainerLock(appId, () => archiveBeforeOverwrite(resolveAppDir(appId), appId));
  await (await import('../engine-bridge/runs/kept-versions.ts')).forgetVersionBefore(appId);
  await writeBranchFiles(appId, async () => ({
    'index.html': html,
    ...(setup && { 'setup.json': setup }),
    ...(dna && { 'dna.json': dna }),
    ...(manifest && {
      [KIVO_JSON]: await buildUpdatedKivoJsonPayload(appId, manifest, { replaces: true }),
      // Those of a newer format would be read in place of this one.
      ...{ 'manifest.json': null, 'manifest.v2.json': null, 'handlers.json': null },
    }),
  }));
  if (manifest) await (await import('../install/refresh-tools.ts')).refreshAppTools(appId);
  const note = manifest ? ' with its manifest' : '';
  console.log(`[app-html:write] ${appId}: ${html.length} characters${note}`);
}

async function writeAppManifest(appId: string, text: string): Promise<void> {
  await writeBranchFiles(appId, async () => ({
    [KIVO_JSON]: await buildUpdatedKivoJsonPayload(appId, text),
  }));
  console.log(`[app-manifest:write] ${appId}`);
  const seed = manifestOf(JSON.parse(text)).domain_seed;
  if (isRecord(seed) && seed.reingest_on_update)
    await appLifecyclePorts.takeDomainSeed(appId, seed);
}

/** Writes nothing if building the contents fails. Null removes a file. */
function writeBranchFiles(
  appId: string,
  makeContents: () => Promise<Record<string, string | null>>,
): Promise<void> {
  return withContainerLock(appId, async () => {
    const contents = await makeContents();
    await ensureAppBranchDir(appId);
    for (const [name, content] of Object.entries(contents)) {
      const path = join(resolveAppDir(appId), name);
      await (content === null ? rm(path, { force: true }) : atomicWrite(path, content));
    }
  });
}

/** The session of a migrated flat app is in its copies until the shell writes a new one. */
function readAppSession(appId: string): Promise<string | null> {
  return readFile(sessionPath(appId), 'utf8')
    .catch(() => readFile(join(getAppReadDir(appId), 'session.json'), 'utf8'))
    .catch(() => null);
}

function sessionPath(appId: string): string {
  return join(getAppContainerDir(appId), 'session.json');
}
