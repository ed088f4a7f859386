// Finds omissions that pass the install check but keep the app from working as intended.
import { CAPABILITY_OF_PERMISSION } from '../browser/permissions.ts';
import { getCapabilityTier } from '../capabilities/tiers.ts';
import type { KivoManifestV2 } from '../manifest/types.ts';
import { checkTagBalance } from '../markup/tag-balance.ts';
import { validateSharedLibs } from '../shared-libs/validate-shared-libs.ts';
import type { PackageFileMap, PackageIssue } from './files.ts';

export function findGaps({ files }: PackageFileMap, manifest: KivoManifestV2): PackageIssue[] {
  const page = files.get(manifest.entry);
  const balance = page?.kind === 'text' ? checkTagBalance(page.content) : undefined;
  return [
    ...findUnknownCapabilities(manifest).map((message) => manifestIssue('capabilities', message)),
    ...findLibraryErrors(manifest).map((message) => manifestIssue('shared_libs', message)),
    ...(balance?.detail
      ? [{ code: 'E_BAD_MANIFEST' as const, path: manifest.entry, message: balance.detail }]
      : []),
  ];
}

function findUnknownCapabilities({ capabilities = [], webview_config }: KivoManifestV2): string[] {
  const forTabs = webview_config ? Object.values(CAPABILITY_OF_PERMISSION) : [];
  return capabilities.flatMap((name, index) =>
    forTabs.includes(name) || getCapabilityTier(name)
      ? []
      : [`capabilities[${index}] ${JSON.stringify(name)} is not a capability and has no effect`],
  );
}

function findLibraryErrors({ shared_libs }: KivoManifestV2): string[] {
  if (!shared_libs) return [];
  const { unknown, errors } = validateSharedLibs(shared_libs);
  return [
    ...unknown.map((id) => `"${id}" is not a library that ships with the desktop`),
    ...errors,
  ];
}

function manifestIssue(member: string, message: string): PackageIssue {
  return { code: 'E_BAD_MANIFEST', path: 'manifest.json', field: `manifest.${member}`, message };
}
