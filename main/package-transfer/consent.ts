// Asks for sensitive capabilities and MCP tools during installs that the shell does not review
// beforehand.
import { toAuditEntry } from '../../contracts/capabilities/grant-audit.ts';
import { toCapabilityName } from '../../contracts/capabilities/legacy-permissions.ts';
import { opensByDeclaration, resolveCapability } from '../../contracts/capabilities/registry.ts';
import type {
  AuditInstallContext,
  InstallConsentRequest,
} from '../../contracts/ipc/package-transfer.ts';
import { readMcpManifestLite } from '../../contracts/mcp-export/declaration-lite.ts';
import { appendCapabilityGrantAudit, keepApprovals } from '../app-access/grant-audit.ts';
import { readServedManifest } from '../app-content/served-folder.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import type { InstallHooks } from '../install/hooks.ts';
import { buildInstallHooks, mayRunScripts } from '../install/install-hooks.ts';
import { askShell } from './consent-questions.ts';
import { capabilitiesIn } from './requested-capabilities.ts';

/** The standard hooks, for one install. What the installed version declares is not asked again. */
export function buildConsentHooks(source: InstallConsentRequest['source']): InstallHooks {
  /** The dialog lists what the installed version declares as well. */
  let approved: string[] = [];
  const standard = buildInstallHooks((appId) => approved.length > 0 || mayRunScripts(appId));
  let grants: AuditInstallContext | undefined;
  return {
    ...standard,
    async confirmPackage(review) {
      const { pkg } = review;
      const app = { appId: pkg.app_id, appName: pkg.name, appVersion: pkg.app_version };
      const installedDir = resolveAppRuntimeDirPath(pkg.app_id, 'main');
      // A release may spell the same capability in another way.
      const granted = (installedDir ? capabilitiesIn(installedDir) : []).map(toCapabilityName);
      const declared = capabilitiesIn(pkg.stagingDir);
      const added = declared.filter((name) => !granted.includes(toCapabilityName(name)));
      const sensitive = declared.filter((name) => resolveCapability(name).preventBatchGrant);
      // Before a first install, the user has seen the list of what the app may do.
      const opensMore = installedDir !== null && added.some(opensByDeclaration);
      const needsConsent = opensMore || sensitive.some((name) => added.includes(name));
      const locale = needsConsent ? await readMainWindowLocale() : 'en';
      const resolve = (name: string) => resolveCapability(name, locale);
      grants = {
        ...app,
        source: source === 'file-import' ? source : 'unknown',
        capabilities: added.map(resolve).map(toAuditEntry),
      };
      const approvedTools = installedDir ? mcpOffersIn(installedDir) : [];
      const addsTools = mcpOffersIn(pkg.stagingDir).some((offer) => !approvedTools.includes(offer));
      if (!needsConsent && !addsTools) return standard.confirmPackage?.(review) ?? true;
      const answer = await askShell({
        ...app,
        source,
        ...(needsConsent && { capabilities: declared.map(resolve) }),
        ...(installedDir && { added }),
        ...(addsTools && { mcp: mcpIn(pkg.stagingDir) }),
      });
      if (answer && needsConsent) approved = sensitive;
      return answer;
    },
    onCommitted(pkg, snapshot) {
      if (grants) appendCapabilityGrantAudit(grants);
      keepApprovals(pkg.app_id, approved);
      return standard.onCommitted?.(pkg, snapshot);
    },
  };
}

const mcpIn = (folder: string) => readMcpManifestLite(readServedManifest(folder) ?? {});

/** One key per provider and tool. A tool that changes its kind or its audience counts as new. */
function mcpOffersIn(folder: string): string[] {
  const { internalProvides, publicProvides } = mcpIn(folder);
  return [...internalProvides, ...publicProvides].flatMap(({ name, expose_to, expose }) => [
    JSON.stringify([expose_to, name]),
    ...(expose.tools ?? []).map((tool) =>
      JSON.stringify([expose_to, name, tool.name, tool.kind ?? 'read']),
    ),
  ]);
}
