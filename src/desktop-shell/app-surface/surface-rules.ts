// When a view has to be loaded again, and when it is ready to show.
import type { AppSurfaceState } from '../../../contracts/ipc/app-view.ts';
import type { KivoAppEntry, KivoAppManifest } from '../../store/apps/app-entry.ts';

/** What a view is loaded with. */
export interface SurfaceContent {
  html: string;
  manifest: KivoAppManifest;
  revision: string | null;
}

export const contentOf = (app: KivoAppEntry): SurfaceContent => ({
  html: app.package.html ?? '',
  manifest: app.package.manifest,
  revision: app.updatedAt || app.installedAt || null,
});

export function needsReload(loaded: SurfaceContent, next: SurfaceContent): boolean {
  // A rename advances the revision too, but must not cost the user what they typed.
  const isRenamed = JSON.stringify(loaded.manifest.name) !== JSON.stringify(next.manifest.name);
  return (
    loaded.html !== next.html ||
    buildManifestRuntimeSignature(loaded.manifest, isRenamed ? next.revision : loaded.revision) !==
      buildManifestRuntimeSignature(next.manifest, next.revision)
  );
}

/** Covers the fields that a running page depends on. Publishing changes the version alone. */
function buildManifestRuntimeSignature(manifest: KivoAppManifest, appRevision: string | null) {
  const { id, capabilities = [], binaries = [], network_allow = [] } = manifest;
  const { outputContract } = manifest;
  return JSON.stringify({
    id,
    appRevision,
    capabilities,
    binaries,
    network_allow,
    outputContract,
  });
}

/** Whether a surface can take over the view that the main process holds, instead of loading. */
export function canAdopt(state: AppSurfaceState | null, revision: string | null): boolean {
  if (!state || ['destroyed', 'hibernated', 'headless'].includes(state.location.kind)) return false;
  return revision === null || state.appRevision === revision;
}

/** An advisory status means that the page shows content, though no capture could prove it. */
export const isPaintReady = ({ ok, status }: { ok: boolean; status?: string }) =>
  ok || status === 'content' || Boolean(status?.endsWith('_advisory'));
