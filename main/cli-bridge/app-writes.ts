// Installing, updating and promoting an app for a client of the bridge.
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type {
  InstallResponse,
  PackageDescriptor,
  UpdateResponse,
} from '../../contracts/cli-bridge/messages.ts';
import type { InstallError, InstallResult } from '../../contracts/install/records.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { readRelease } from '../../contracts/package/release.ts';
import { peekManifestJson } from '../../contracts/package/zip/unpack.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { holdNetwork } from '../app-access/allowed-capabilities.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { getAppBranchFreshnessState } from '../app-branch/freshness.ts';
import { readMeta } from '../app-branch/meta.ts';
import { executeMerge } from '../app-branch/ops.ts';
import { type AppMode, isSafeId, setActiveAppMode } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { handleCliInstall, keepsMainShown } from '../app-lifecycle/install-handler.ts';
import { refreshInstalledAppWebContentsFromDisk } from '../app-lifecycle/reload-app.ts';
import { getFileBroker } from '../file-broker/services.ts';
import { watchDeclaredGrants } from '../install/declared-grants.ts';
import { toInstallError } from '../install/failure.ts';
import { buildInstallHooks } from '../install/install-hooks.ts';
import { installService } from '../install/install-service.ts';
import { identify } from '../install/legacy-bundle.ts';
import { readVerifiedArtifact } from '../install/staging.ts';
import { advanceCliRev, checkInstallPrerequisites, isInstalled } from './app-info.ts';
import { BridgeError, type BridgeRequest, invalid, optionalText } from './http.ts';

const statusOfInstallError: Record<InstallError['code'], number> = {
  E_CHECKSUM: 400,
  E_VALIDATION: 422,
  E_CONFLICT_USER_CANCEL: 409,
  E_IO: 500,
  E_ENGINE_UNAVAILABLE: 503,
  E_INTERNAL: 500,
};

export async function installApp(request: BridgeRequest): Promise<InstallResponse> {
  const install = 'html' in request.input ? installPage : installPackage;
  const { appId, installMode } = await install(request);
  if (request.input.hasReadOthers) holdNetwork(appId);
  const rev = await advanceCliRev(appId);
  announce(request, appId, 'create', installMode);
  request.response.statusCode = 201;
  return { ok: true, appId, rev, installMode };
}

export async function updateApp(request: BridgeRequest): Promise<UpdateResponse> {
  const descriptor = readPackageDescriptor(request.input);
  const targetAppId = isInstalled(request.appId)
    ? request.appId
    : normalizeV2IdToV1AppId(request.appId);
  await requireInstalled(targetAppId);
  checkInstallPrerequisites(request, targetAppId);
  const installMode = descriptor.installMode ?? 'main';
  const auditGrants = watchDeclaredGrants(sourceOf(descriptor), targetAppId, installMode);
  const isMain = installMode === 'main';
  if (!isMain) await acceptImport(targetAppId);
  // The package was made from the main copy, so it lacks the changes that wait in the branch copy.
  const reforks = isMain && !(await hasWaitingChanges(targetAppId));
  const { appId } = unwrap(
    await installService.installArtifact({
      ...descriptor,
      origin: 'own',
      name: descriptor.name ?? targetAppId,
      targetAppId,
      installMode,
      // Part of the same transaction, so it cannot fail on its own.
      reforkBranchFromMain: reforks,
      // A branch update leaves the stable copy alone, so a lower version needs no question.
      hooks: { ...buildInstallHooks(), ...(!isMain && { confirmDowngrade: async () => true }) },
    }),
  );
  auditGrants(appId, installMode);
  if (request.input.hasReadOthers) holdNetwork(appId);
  const rev = await advanceCliRev(appId);
  if (!keepsMainShown(appId, { installMode, runId: optionalText(request.input.runId) })) {
    // The shell reloads only the app that it shows, but the caller's next probe needs the new page.
    setActiveAppMode(appId, installMode);
    await refreshInstalledAppWebContentsFromDisk(appId).catch(() => {});
  }
  announce(request, appId, 'update', installMode);
  const updated = { ok: true, appId, rev, installMode, branchReforked: reforks } as const;
  return isMain ? { ...updated, activeMode: 'main' } : updated;
}

async function hasWaitingChanges(appId: string): Promise<boolean> {
  const { appPath, mainPath } = buildAppLayoutForBranchOps(appId);
  if (!existsSync(mainPath)) return false;
  return (await getAppBranchFreshnessState(appId, await readMeta(appPath))).hasBranchChanges;
}

export async function promoteApp(request: BridgeRequest) {
  const { appId } = request;
  await requireInstalled(appId);
  checkInstallPrerequisites(request, appId);
  await merge(appId);
  const runId = optionalText(request.input.runId);
  handleCliInstall(appId, 'create', { focus: false, runId, installMode: 'main' });
  return { ok: true, appId, activeMode: 'main' } as const;
}

/**
 * An imported app has a branch copy alone. It becomes the stable copy before the first edit, which would
 * otherwise pass for the end of a creation, and could not be discarded.
 */
async function acceptImport(appId: string): Promise<void> {
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  if (existsSync(mainPath) || !readRelease(branchPath)) return;
  await merge(appId);
  setActiveAppMode(appId, 'main');
}

async function merge(appId: string): Promise<void> {
  await getFileBroker().settle(appId);
  const layout = buildAppLayoutForBranchOps(appId);
  const { ok, error } = await executeMerge(layout, buildMergeOpsDeps(appId));
  if (!ok) throw new BridgeError(500, `E_MERGE_FAILED: ${error?.message ?? 'merge failed'}`);
}

export function readPackageDescriptor({ kivoPackage }: BridgeRequest['input']): PackageDescriptor {
  if (!isRecord(kivoPackage)) throw invalid('kivoPackage is required');
  const { artifactPath, checksum, installMode } = kivoPackage;
  if (!isText(artifactPath) || !isAbsolute(artifactPath) || !isText(checksum)) {
    throw invalid('kivoPackage needs an absolute artifactPath and a checksum');
  }
  return {
    artifactPath,
    checksum,
    appId: optionalText(kivoPackage.appId),
    name: optionalText(kivoPackage.name),
    sessionId: optionalText(kivoPackage.sessionId),
    installMode: installMode === 'main' || installMode === 'branch' ? installMode : undefined,
  };
}

/** Only a delivery names its session, and those come from an agent or its host. */
const sourceOf = ({ sessionId }: PackageDescriptor) => (sessionId ? 'ai-generated' : 'unknown');

export function toBridgeError({ code, message, details }: InstallError): BridgeError {
  return new BridgeError(statusOfInstallError[code], `${code}: ${message}`, { details });
}

async function installPackage(request: BridgeRequest) {
  const descriptor = readPackageDescriptor(request.input);
  const requestedId = descriptor.appId?.trim() || (await readPackageId(descriptor));
  const targetAppId = normalizeV2IdToV1AppId(requestedId);
  checkCreate(request, targetAppId);
  const name = descriptor.name ?? targetAppId;
  const auditGrants = watchDeclaredGrants(sourceOf(descriptor), targetAppId, 'main');
  const installed = unwrap(
    await installService.installArtifact({ ...descriptor, origin: 'own', name, targetAppId }),
  );
  auditGrants(installed.appId, installed.installMode);
  return installed;
}

async function installPage(request: BridgeRequest) {
  const { appId, html, manifest } = request.input;
  if (!isSafeId(appId) || !isText(html) || !isRecord(manifest)) {
    throw invalid('an install needs kivoPackage, or appId, html and manifest');
  }
  const page = { html, manifest: { ...manifest, id: appId } };
  checkCreate(request, identify(page).appId);
  return unwrap(await installService.installLegacy(page, 'own', { installMode: 'main' }));
}

async function readPackageId(descriptor: PackageDescriptor): Promise<string> {
  const bytes = await readVerifiedArtifact(descriptor).catch((error) => {
    throw toBridgeError(toInstallError(error));
  });
  const manifest = await peekManifestJson(bytes);
  const id = optionalText(manifest?.id ?? manifest?.app_id);
  if (id) return id;
  throw toBridgeError({ code: 'E_VALIDATION', message: 'id must be a non-empty string' });
}

/** Under the lock: in the middle of a merge the app would look missing. */
function requireInstalled(appId: string): Promise<void> {
  return withContainerLock(appId, async () => {
    if (isInstalled(appId)) return;
    throw new BridgeError(404, `E_NOT_FOUND: app ${appId} is not installed`);
  });
}

function checkCreate(request: BridgeRequest, appId: string): void {
  if (isInstalled(appId)) {
    throw new BridgeError(
      409,
      `E_CONFLICT: app ${appId} is already installed; use PUT /api/v1/apps/${encodeURIComponent(appId)} for updates`,
      { code: 'E_CONFLICT_INSTALLED_APP', appId },
    );
  }
  checkInstallPrerequisites(request, appId);
}

function unwrap(result: InstallResult): { appId: string; installMode: AppMode } {
  if (!result.ok) throw toBridgeError(result.error);
  return { appId: result.app_id, installMode: result.installMode };
}

function announce(
  { input }: BridgeRequest,
  appId: string,
  op: 'create' | 'update',
  installMode: AppMode,
): void {
  const runId = optionalText(input.runId);
  handleCliInstall(appId, op, { focus: input.focus !== false, runId, installMode });
}
