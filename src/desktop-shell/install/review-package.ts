// Asks the user once about all that a package brings, before it is installed, and records the answer
// afterwards.
import { toAuditEntry } from '../../../contracts/capabilities/grant-audit.ts';
import type { PackagePeek } from '../../../contracts/ipc/package-transfer.ts';
import { toolsOf } from '../../../contracts/mcp-export/declaration-lite.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { t } from '../../store/translate.ts';
import { askInTurn, type PublicExposeAuditRequest, showInstallDialog } from './install-dialogs.ts';
import { planImport } from './install-plan.ts';

export function reviewPackage(peek: PackagePeek): Promise<boolean> {
  const { manifest, capabilities, mcp } = peek;
  const { id = '', name: appName = id, version = '' } = manifest;
  const { internalProvides = [], publicProvides = [] } = mcp;
  const request = {
    title: `${appName} v${version}`,
    appName,
    plan: planImport(peek, t),
    // A manifest may declare a capability twice.
    sensitive: [...new Map(capabilities.map((one) => [one.id, one])).values()].filter(
      ({ preventBatchGrant }) => preventBatchGrant,
    ),
    mcp: internalProvides.length + publicProvides.length > 0 ? mcp : undefined,
  };
  return askInTurn(() => showInstallDialog('preview', request));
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
}

export async function recordPublicExposure(
  request: Omit<PublicExposeAuditRequest, 'appName'>,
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
