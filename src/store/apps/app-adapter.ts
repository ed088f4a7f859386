// One way to read an app, whether it is a single JSON package or a v2 package with files of its own.
import { resolveLocalizedString } from '../../../contracts/locales.ts';
import { isRecord } from '../../../contracts/records.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf, type KivoAppEntry, type KivoAppPackage } from './app-entry.ts';
import { readAppFile } from './app-files.ts';
import { customNames } from './app-storage.ts';
import { type ExportOpts, exportKivoFileAsBlob } from './legacy-export.ts';

type AppAdapterKind = 'legacy-json' | 'v2';

interface AppAdapter {
  kind: AppAdapterKind;
  appId: string;
  getDisplayName(locale?: string): string;
  /** Null for a v2 app, whose icon is the file `icons/icon.svg`. */
  getIconSvg(): string | null;
  getColor(): string | null;
  /** A v2 app's page is left empty, so that no stale copy of it can be shown. */
  getPackageForLegacy(): KivoAppPackage;
  getRevision(): Promise<number | undefined>;
  export(options?: ExportOpts): Promise<Blob>;
}

export function detectAdapterKind(app: KivoAppEntry): AppAdapterKind {
  const { schema_version, entries } = app.package.manifest;
  const [firstFile] = Array.isArray(entries) ? entries : [];
  const hasFileList = isRecord(firstFile) && typeof firstFile.sha256 === 'string';
  return schema_version === 2 || hasFileList ? 'v2' : 'legacy-json';
}

export function createAdapter(app: KivoAppEntry): AppAdapter {
  const appId = appIdOf(app);
  const { name, color, icon_svg } = app.package.manifest;
  const legacy: AppAdapter = {
    kind: 'legacy-json',
    appId,
    getDisplayName: (locale = '') =>
      (isRecord(name) && name[locale]) || resolveLocalizedString(name, 'zh-CN') || appId,
    getIconSvg: () => icon_svg ?? null,
    getColor: () => color ?? null,
    getPackageForLegacy: () => app.package,
    getRevision: () => readAppRev(appId),
    export: (options) => exportKivoFileAsBlob(app, options),
  };
  if (detectAdapterKind(app) === 'legacy-json') return legacy;
  return {
    ...legacy,
    kind: 'v2',
    getIconSvg: () => null,
    getPackageForLegacy: () => ({ ...app.package, html: '' }),
    export: () => exportArchive(appId),
  };
}

async function readAppRev(appId: string): Promise<number | undefined> {
  const revision = Number.parseInt((await readAppFile(appId, '.app-rev')) ?? '', 10);
  return revision >= 0 ? revision : undefined;
}

async function exportArchive(appId: string): Promise<Blob> {
  const bytes = await desktopAPI()?.kivoExportV2?.(appId, customNames.get(appId));
  if (!bytes) throw new Error('V2 export IPC not registered (kivo:export:v2)');
  return new Blob([bytes.slice()], { type: 'application/zip' });
}
