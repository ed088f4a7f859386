// Audits the capabilities that an app gets by declaring them, where no dialog reviews the install.
import { toDeclaredEntry } from '../../contracts/capabilities/grant-audit.ts';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { resolveCapability } from '../../contracts/capabilities/registry.ts';
import type { AuditInstallContext } from '../../contracts/ipc/package-transfer.ts';
import { textOf } from '../../contracts/records.ts';
import { appendCapabilityGrantAudit } from '../app-access/grant-audit.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { type AppMode, resolveAppDir } from '../app-home/app-paths.ts';

/** Call it before the install, and the returned function afterwards: only what is new is logged. */
export function watchDeclaredGrants(
  source: AuditInstallContext['source'],
  appId: string,
  currentCopy: AppMode,
): (installedId: string, copy: AppMode) => void {
  const granted = capabilitiesOf(readServedManifest(resolveAppDir(appId, currentCopy)));
  return (installedId, copy) => {
    const manifest = readServedManifest(resolveAppDir(installedId, copy));
    appendCapabilityGrantAudit({
      appId: installedId,
      appName: textOf(manifest?.name),
      appVersion: textOf(manifest?.version),
      source,
      capabilities: capabilitiesOf(manifest)
        .filter((name) => !granted.includes(name))
        .map((name) => toDeclaredEntry(resolveCapability(name))),
    });
  };
}

const capabilitiesOf = (manifest: ReturnType<typeof readServedManifest>) =>
  declaredCapabilities(manifest) ?? [];
