// Asks the user everything that applies to a package before it is installed, and records the
// answers afterwards.
import { toAuditEntry } from '../../../contracts/capabilities/grant-audit.ts';
import type { PackagePeek } from '../../../contracts/ipc/package-transfer.ts';
import { toolsOf } from '../../../contracts/mcp-export/declaration-lite.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { askInTurn, type PublicExposeAuditRequest, showInstallDialog } from './install-dialogs.ts';
import { planImport } from './install-plan.ts';

/** False as soon as the user declines one of the dialogs. */
export const reviewPackage = (peek: PackagePeek): Promise<boolean> =>
  askInTurn(() => askAbout(peek));

async function askAbout(peek: PackagePeek): Promise<boolean> {
  const { id: appId = '', name: appName = appId, version: appVersion = '' } = peek.manifest;
  const { internalProvides = [], publicProvides: providers = [] } = peek.mcp;
  const app = { appId, appName };

  const title = `${appName} v${appVersion}`;
  if (!(await showInstallDialog('preview', { title, plan: planImport(peek, t) }))) return false;
  if (peek.requiresConsent) {
    const { approved } = await useUIStore.getState().requestCapabilityConsent({
      ...app,
      appVersion,
      source: 'file-import',
      capabilities: peek.capabilities,
    });
    if (!approved) return false;
  }
  if (internalProvides.length + providers.length === 0) return true;
  if (!(await showInstallDialog('mcp', { ...app, manifestMcp: peek.mcp }))) return false;
  if (providers.length === 0) return true;
  return showInstallDialog('exposure', { ...app, occasion: 'install', providers });
}

/** Call this after the install: the app's log must not create its container any earlier. */
export async function recordApprovals(appId: string, peek: PackagePeek): Promise<void> {
  await desktopAPI()?.capabilityAuditAppend?.({
    appId,
    appName: peek.manifest.name,
    appVersion: peek.manifest.version,
    source: 'file-import',
    capabilities: peek.capabilities.map(toAuditEntry),
  });
  const { publicProvides: providers = [] } = peek.mcp;
  if (providers.length > 0) await recordPublicExposure({ appId, providers }, true);
}

export async function recordPublicExposure(
  request: Omit<PublicExposeAuditRequest, 'appName' | 'occasion'>,
  isApproved: boolean,
): Promise<void> {
  const { appId, providers, externalClientHint, publisherName, publisherTrustLevel } = request;
  await desktopAPI()?.mcpPublicExposeAudit?.({
    appId,
    decision: isApproved ? 'approved' : 'denied',
    providerNames: providers.map(({ name }) => name),
    toolCount: toolsOf(providers).length,
    externalClientHint,
    publisherName,
    publisherTrustLevel,
  });
}
