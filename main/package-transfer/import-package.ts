// Brings packages in from bytes that the shell sends: inspection, install and raw unpacking.
import { existsSync } from 'node:fs';
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { brandRename } from '../../contracts/brand-rename.ts';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { resolveCapability } from '../../contracts/capabilities/registry.ts';
import type { InstallResult } from '../../contracts/install/records.ts';
import type {
  ImportFailure,
  LegacyBundle,
  ManifestPreview,
  PackagePeek,
  PackageTransferCalls,
} from '../../contracts/ipc/package-transfer.ts';
import { resolveLocalizedString, toEngineLocale } from '../../contracts/locales.ts';
import { withCleanNames } from '../../contracts/manifest/clean-names.ts';
import { readMcpManifestLite } from '../../contracts/mcp-export/declaration-lite.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { lineageOf } from '../../contracts/package/lineage.ts';
import { packageChecksum } from '../../contracts/package/zip/digest.ts';
import { isV2ZipHeader } from '../../contracts/package/zip/rules.ts';
import {
  listPackageFiles,
  peekManifestJson,
  unpackKivo,
} from '../../contracts/package/zip/unpack.ts';
import { originalName } from '../../contracts/publish/install-decision.ts';
import { isRecord, isText, parseRecord, recordsOf } from '../../contracts/records.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { mergeReplacesOwnWork } from '../app-branch/freshness.ts';
import { hashAuthoredFiles } from '../app-branch/hash.ts';
import { getAppContainerDir, resolveAppDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { isOfFormerBrand } from '../app-home/rebrand-app-dir.ts';
import { ensureDnaIdentity } from '../app-index/lineage.ts';
import { getDeletedAppTombstone } from '../app-index/tombstones.ts';
import { acceptBranch } from '../app-lifecycle/accept-branch.ts';
import { refreshInstalledAppWebContentsFromDisk } from '../app-lifecycle/reload-app.ts';
import { buildInstallHooks } from '../install/install-hooks.ts';
import { installService } from '../install/install-service.ts';
import { identify } from '../install/legacy-bundle.ts';
import { findLifecycle } from '../install/lifecycle-state.ts';
import { promptMerge } from '../install/prompts.ts';
import { describeIncoming, type Incoming, relateToInstalled } from '../install/same-id.ts';
import { trackEvent } from '../logs/analytics.ts';
import { buildConsentHooks } from './consent.ts';
import { requestedCapabilities } from './requested-capabilities.ts';

type Reply<C extends keyof PackageTransferCalls> = Promise<ReturnType<PackageTransferCalls[C]>>;
type Manifest = Record<string, unknown>;

const notAZip = 'input is not a v2 .kivo (no PK header)';

export async function sniffPackage(bytes: Uint8Array): Reply<'kivo:import:sniff'> {
  const found = await readV2Package(bytes);
  return found.ok ? { kind: 'v2', manifestPreview: previewOf(found.manifest) } : { kind: 'v1' };
}

export async function peekPackage(
  bytes: Uint8Array,
  locale?: Locale,
): Reply<'kivo:import:v2:peek-capabilities'> {
  const found = await readV2Package(bytes);
  if (!found.ok) return (await peekLegacyPackage(bytes, locale)) ?? found;
  const { paths, readJson } = await peekFinalFiles(bytes);
  // Without the files of a package that the install will refuse, its manifest has to do.
  const manifest = withCleanNames((await readJson('manifest.json')) ?? found.manifest);
  const declared = declaredCapabilities(manifest) ?? [];
  const legacy = await readJson('kivo.json');
  const legacyManifest = isRecord(legacy?.manifest) ? legacy.manifest : legacy;
  const lifecycle = findLifecycle(await readJson('handlers.json'), legacyManifest);
  const requested = requestedCapabilities(manifest, paths, lifecycle);
  const capabilities = requested.map((name) => resolveCapability(name, locale));
  const sizes = recordsOf(manifest.entries).map(({ size }) => Number(size) || 0);
  return {
    ok: true,
    manifest: { ...previewOf(manifest), capabilities: declared },
    capabilities,
    requiresConsent: capabilities.some((capability) => capability.preventBatchGrant),
    description: isText(manifest.description) ? manifest.description : '',
    contents: { fileCount: sizes.length, totalBytes: sizes.reduce((sum, size) => sum + size, 0) },
    mcp: readMcpManifestLite(manifest),
    ...(isText(manifest.id) &&
      describeReplacement(
        describeIncoming(normalizeV2IdToV1AppId(manifest.id), manifest, lineageOf(manifest).dna_id),
      )),
  };
}

/** The single-file JSON package of older versions, as its install will leave it. */
async function peekLegacyPackage(
  bytes: Uint8Array,
  locale: Locale = 'en',
): Promise<PackagePeek | undefined> {
  const bundle = parseRecord(new TextDecoder().decode(bytes));
  const stored = bundle?.manifest;
  if (!isRecord(stored) || !isText(stored.id)) return undefined;
  const files = [{ path: 'kivo.json', read: async () => Buffer.from(JSON.stringify(bundle)) }];
  const rename = await findRename(files);
  const final = parseRecord(rename(JSON.stringify(stored))) ?? stored;
  const manifest: LegacyBundle['manifest'] = { ...withCleanNames(final), id: stored.id };
  const incoming = identify({ manifest, meta: bundle?.meta });
  const textOf = (text: unknown) => resolveLocalizedString(text, toEngineLocale(locale));
  const declared = declaredCapabilities(manifest) ?? [];
  const capabilities = declared.map((name) => resolveCapability(name, locale));
  return {
    ok: true,
    manifest: {
      id: incoming.appId,
      name: textOf(manifest.name) || manifest.id,
      version: isText(manifest.version) ? manifest.version : '',
      capabilities: declared,
    },
    capabilities,
    requiresConsent: capabilities.some((capability) => capability.preventBatchGrant),
    description: textOf(manifest.description),
    contents: { fileCount: 1, totalBytes: bytes.length },
    mcp: {},
    ...describeReplacement(incoming),
  };
}

/** The package's files as the install will leave them, with the names of the former brand replaced. */
async function peekFinalFiles(bytes: Uint8Array) {
  const files = await listPackageFiles(bytes);
  const rename = await findRename(files);
  return {
    paths: files.map(({ path }) => rename(path)),
    async readJson(name: string) {
      // Some file systems ignore the case. A renamed file replaces no other.
      const file =
        files.find(({ path }) => path.toLowerCase() === name) ??
        files.find(({ path }) => rename(path).toLowerCase() === name);
      return file && parseRecord(rename(new TextDecoder().decode(await file.read())));
    },
  };
}

const findRename = async (files: Parameters<typeof isOfFormerBrand>[0]) =>
  (await isOfFormerBrand(files)) ? brandRename : (text: string) => text;

function describeReplacement(
  incoming: Incoming,
): Pick<PackagePeek, 'replaces' | 'inheritsData' | 'sharesId'> {
  const relation = relateToInstalled(incoming);
  switch (relation.kind) {
    case 'new':
      return getDeletedAppTombstone(incoming.appId) ? { inheritsData: true } : {};
    case 'same':
      return { replaces: relation.installed };
    case 'unclear':
      return { sharesId: { name: relation.installed.name, isUnclear: true } };
    case 'other': {
      const { installed } = relation;
      return installed ? { sharesId: { name: installed.name, isUnclear: false } } : {};
    }
  }
}

/** `source` is `wcv` when the web marketplace asked; the shell has not reviewed the package then. */
export async function installPackage(
  bytes: Uint8Array,
  source?: 'wcv',
): Reply<'kivo:import:v2:install'> {
  const found = await readV2Package(bytes);
  if (!found.ok) return found;
  const manifestPreview = previewOf(found.manifest);
  const folder = await mkdtemp(join(tmpdir(), 'kivostrell-import-v2-'));
  try {
    const artifactPath = join(folder, 'app.kivo');
    await writeFile(artifactPath, bytes);
    const result = await installService.installArtifact({
      origin: 'import',
      artifactPath,
      checksum: await packageChecksum(bytes),
      name: manifestPreview.name ?? 'app',
      hooks: source ? buildConsentHooks('file-import') : buildInstallHooks(() => true),
    });
    return await settleImport(result, manifestPreview, source);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** The shell has reviewed the package, and filled in its settings. */
export async function installLegacyPackage(
  bundle: LegacyBundle,
): Reply<'kivo:import:legacy:install'> {
  return settleImport(
    await installService.installLegacy(bundle, 'import'),
    previewOf(bundle.manifest),
  );
}

async function settleImport(
  result: InstallResult,
  manifestPreview: ManifestPreview,
  source?: 'wcv',
): Reply<'kivo:import:v2:install'> {
  if (!result.ok) {
    const { code, message, details } = result.error;
    return { ok: false, code, error: message || 'install failed', details };
  }
  const { app_id, registry_rev } = result;
  const { isWaiting } = await acceptBranch(app_id, await mayBeStable(app_id, manifestPreview));
  // The shell reloads only the app that it shows, or one whose page or version has changed.
  void refreshInstalledAppWebContentsFromDisk(app_id).catch(() => {});
  trackEvent('app_import', { app_id, ...(source && { source }) });
  trackEvent('app_install', { source: source ? 'wcv-import' : 'import', app_id });
  return { ok: true, appId: app_id, registryRev: registry_rev, manifestPreview, isWaiting };
}

/** An app's first version stays in the branch copy alone, which is the app until there is another. */
async function mayBeStable(appId: string, { name, version }: ManifestPreview): Promise<boolean> {
  if (!existsSync(resolveAppDir(appId, 'main'))) return false;
  if (!(await mergeReplacesOwnWork(appId))) return true;
  const branch = resolveAppDir(appId, 'branch');
  const importedHash = await hashAuthoredFiles(branch);
  const isAllowed = await promptMerge(name ?? appId, version ?? '');
  // An edit that ended while the question was open may still be in its tests.
  return isAllowed && (await hashAuthoredFiles(branch)) === importedHash;
}

export async function unpackPackage(
  bytes: Uint8Array,
  assignedId: string,
): Reply<'kivo:import:v2:unpack'> {
  if (!isV2ZipHeader(bytes)) throw new Error(`kivo:import:v2:unpack — ${notAZip}`);
  const appId = sanitizeAppId(assignedId);
  if (appId === '' || appId === '_') throw new Error('assignedId invalid after sanitize');
  const target = getAppContainerDir(appId);
  return withContainerLock(appId, async () => {
    await assertEmpty(target);
    const { manifest, filesWritten } = await unpackKivo(bytes, target);
    if (manifest.id !== appId) {
      manifest.id = appId;
      await atomicWrite(join(target, 'manifest.json'), JSON.stringify(manifest, null, 2));
    }
    await ensureDnaIdentity(target).catch((error) =>
      console.warn(`[kivo-io] post-unpack DNA identity failed: ${messageOf(error)}`),
    );
    return { appId, manifest, filesWritten };
  });
}

async function assertEmpty(folder: string): Promise<void> {
  const names = await readdir(folder).catch((error) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  if (names.length === 0) return;
  throw new Error(
    `target dir ${folder} already has ${names.length} entries — refusing to overwrite`,
  );
}

async function readV2Package(
  bytes: Uint8Array,
): Promise<{ ok: true; manifest: Manifest } | ImportFailure> {
  if (!isV2ZipHeader(bytes)) return { ok: false, code: 'E_VALIDATION', error: notAZip };
  const manifest = await peekManifestJson(bytes);
  if (manifest?.schema_version === 2) return { ok: true, manifest };
  return { ok: false, code: 'E_VALIDATION', error: 'input is not a v2 .kivo package' };
}

function previewOf(manifest: Manifest): ManifestPreview {
  const { id, version } = manifest;
  const { dna_id } = lineageOf(manifest);
  const name =
    isText(manifest.name) && dna_id ? originalName(manifest.name, dna_id) : manifest.name;
  const fields = Object.entries({ id, name, version });
  return Object.fromEntries(fields.filter(([, value]) => typeof value === 'string'));
}
