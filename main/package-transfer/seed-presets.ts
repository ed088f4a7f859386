// Installs and upgrades the apps that ship with the program. Every start decides afresh.
import { readdir, readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { messageOf } from '../../contracts/message-of.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { packageChecksum } from '../../contracts/package/zip/digest.ts';
import { isV2ZipHeader } from '../../contracts/package/zip/rules.ts';
import { peekManifestJson } from '../../contracts/package/zip/unpack.ts';
import { isText } from '../../contracts/records.ts';
import { getAppContainerDir, resolveAppDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { scanAppsIndex } from '../app-index/scanner.ts';
import { pushToShell } from '../ipc/push.ts';
import { packageTransferPorts } from './ports.ts';
import { decideUpgrade } from './preset-decision.ts';

/** A preset file of either format. */
interface Preset {
  format: 'V2' | 'legacy';
  appId: string;
  version: unknown;
  /** A first install is skipped if an installed app already has this name. */
  uniqueName?: unknown;
  /** Returns the id that it was installed under, or throws. */
  install(): Promise<string>;
}

const shippedPresetsDir = fileURLToPath(new URL('../../build/presets/', import.meta.url));

/** Never throws: a preset that fails is tried again at the next start. */
export async function seedPresetApps(
  folder = process.env.KIVOSTRELL_PRESETS_DIR || shippedPresetsDir,
): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((one) => one.endsWith('.kivo')).sort()) {
    try {
      const path = join(folder, name);
      const bytes = await readFile(path);
      const preset = isV2ZipHeader(bytes)
        ? await readV2Preset(path, bytes)
        : readLegacyPreset(bytes);
      if (preset) await seed(preset, name);
      else console.warn(`[presets] 跳过（无 manifest.id）: ${path}`);
    } catch (error) {
      console.warn(`[presets] 安装失败 ${name}: ${messageOf(error)}`);
    }
  }
}

async function seed(preset: Preset, fileName: string): Promise<void> {
  const { format, appId, version, uniqueName } = preset;
  const decision = await decideUpgrade(appId, isText(version) ? version : undefined);
  switch (decision.action) {
    case 'skip':
      return console.log(`[presets] ${format} 跳过: ${appId} — ${decision.reason}`);
    case 'preserve':
      return console.warn(`[presets] ${format} 保留用户版本: ${appId} — ${decision.reason}`);
    case 'deleted':
      return removeLeftovers(appId);
    case 'upgrade':
      console.log(`[presets] ${format} 升级 preset: ${appId} ${decision.from} → ${decision.to}`);
      break;
    case 'install':
      if (isText(uniqueName) && (await isNameTaken(uniqueName))) {
        return console.log(
          `[presets] legacy 已安装（同名应用存在），跳过: ${appId} (${uniqueName})`,
        );
      }
      await removeLeftovers(appId);
      break;
  }
  const isUpgrade = decision.action === 'upgrade';
  // Most starts install nothing, and shouldn't pay for loading this.
  const { watchDeclaredGrants } = await import('../install/declared-grants.ts');
  const auditGrants = watchDeclaredGrants('preset', appId, 'main');
  const installedId = await preset.install();
  auditGrants(installedId, 'main');
  (await import('./requested-capabilities.ts')).allowDeclaredRights(
    installedId,
    resolveAppDir(installedId, 'main'),
  );
  console.log(
    `[presets] ${isUpgrade ? '已升级' : '已安装'} ${format}: ${installedId} (${fileName})`,
  );
  // Seeding runs in the background, so the shell may have listed the apps already.
  pushToShell('cli-app-installed', {
    appId: installedId,
    // Not 'create', which would take the place of a draft that the user is looking at.
    op: isUpgrade ? 'update' : 'install',
    action: 'none',
    installMode: 'main',
  });
  await packageTransferPorts.recordInstallFromDir(installedId, resolveAppDir(installedId, 'main'));
}

async function readV2Preset(path: string, bytes: Buffer): Promise<Preset> {
  const name = basename(path, '.kivo');
  const { id, version } = (await peekManifestJson(bytes)) ?? {};
  return {
    format: 'V2',
    appId: sanitizeAppId(isText(id) ? normalizeV2IdToV1AppId(id) : name),
    version,
    async install() {
      const result = await (await loadInstallService()).installArtifact({
        origin: 'preset',
        artifactPath: path,
        checksum: await packageChecksum(bytes),
        name,
        sessionId: `preset-${name}-${Date.now()}`,
      });
      if (!result.ok) throw new Error(`${result.error.code} ${result.error.message}`);
      return result.app_id;
    },
  };
}

/** The single-file JSON package of older versions. Its id stays as it is, even a short one. */
function readLegacyPreset(bytes: Buffer): Preset | undefined {
  const { manifest, html = '', prompt, setup, session, meta } = JSON.parse(bytes.toString());
  if (!isText(manifest?.id)) return undefined;
  const appId = sanitizeAppId(manifest.id);
  return {
    format: 'legacy',
    appId,
    version: manifest.version,
    uniqueName: manifest.name,
    async install() {
      const result = await (await loadInstallService()).installLegacy(
        { html, manifest: { ...manifest, id: appId }, meta, dna: prompt, setup, session },
        'preset',
      );
      if (!result.ok) throw new Error(result.error.message);
      return appId;
    },
  };
}

/** Most starts install nothing, and shouldn't pay for loading the installer. */
async function loadInstallService() {
  return (await import('../install/install-service.ts')).installService;
}

async function isNameTaken(name: string): Promise<boolean> {
  return (await scanAppsIndex()).some((app) => app.package.manifest.name === name);
}

function removeLeftovers(appId: string): Promise<void> {
  return rm(getAppContainerDir(appId), { recursive: true, force: true });
}
