import type { PackagePeek } from '../../../contracts/ipc/package-transfer.ts';
import { looseVersionGt } from '../../../contracts/package/loose-version.ts';
import type { Translate } from '../../texts/catalog.ts';
import { formatSize } from '../chat/file-types.tsx';

/** What an install is going to do, for the user to confirm. */
export interface InstallPreviewData {
  complexity: 'simple' | 'moderate' | 'complex';
  dna: { seed: { goal: string; constraints?: string[] } };
  component_list: string[];
  layout_description: string;
  assumptions: string[];
  warnings?: string[];
  approach: string;
  binding_summary?: { static_parts: string[]; dynamic_parts: string[] };
}

export function planImport(peek: PackagePeek, t: Translate): InstallPreviewData {
  const { manifest, capabilities, contents, replaces, sharesId } = peek;
  const size = formatSize(contents.totalBytes);
  const isDowngrade = replaces && looseVersionGt(replaces.version, manifest.version ?? '');
  // The question has these in sections of their own.
  const listed = capabilities.filter(
    ({ id, preventBatchGrant }) => !preventBatchGrant && id !== 'mcp',
  );
  const isSimple = capabilities.every(({ id, tier }) => tier === 'auto' && id !== 'mcp');
  return {
    complexity: peek.requiresConsent ? 'complex' : isSimple ? 'simple' : 'moderate',
    dna: { seed: { goal: peek.description || (manifest.name ?? '') } },
    component_list: [
      ...new Set(listed.map((one) => (one.knownByEngine && one.description) || one.id)),
    ],
    layout_description:
      contents.fileCount === 1
        ? t('install.planOneFile', { size })
        : t('install.planContents', { size, count: contents.fileCount }),
    assumptions: [
      ...(replaces ? [t('install.planReplaces', { ...replaces })] : []),
      ...(peek.inheritsData ? [t('install.planInherits')] : []),
      ...(sharesId && !sharesId.isUnclear ? [t('install.planBeside', sharesId)] : []),
      t('install.planUnverified'),
    ],
    warnings: [
      ...(isDowngrade ? [t('install.planDowngrade', { ...replaces })] : []),
      ...(sharesId?.isUnclear ? [t('install.planUnclear', sharesId)] : []),
    ],
    approach: t('install.planApproach'),
  };
}
