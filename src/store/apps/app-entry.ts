// The registry's record of one app.
import { resolveLocalizedString, toEngineLocale } from '../../../contracts/locales.ts';
import type { KivoManifestV2 } from '../../../contracts/manifest/types.ts';
import { lineageOf } from '../../../contracts/package/lineage.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';

/** A plain text, or one text per locale ("en", "zh-CN"). */
export type AppName = string | Record<string, string>;

/**
 * An app's manifest in the registry. It may be of the older format and is not validated, so whoever
 * reads a field that is not listed here checks it.
 */
export type KivoAppManifest = ListedFields & {
  [field in Exclude<keyof KivoManifestV2, keyof ListedFields>]?: unknown;
};

type ListedFields = {
  /** Always the id under which the registry holds the app. */
  id: string;
  name: AppName;
  version?: string;
  description?: AppName;
  color?: string;
  icon_svg?: string;
  capabilities?: string[];
  network_allow?: string[];
  /** The capabilities of an app that was translated to the older format. */
  v2_permissions?: unknown;
};

/** The design intent of an app. */
interface KivoAppDna {
  seed: { goal: string; [field: string]: unknown };
  current: { goal: string; [field: string]: unknown };
  [field: string]: unknown;
}

export interface KivoAppPackage {
  manifest: KivoAppManifest;
  /** The entry page. Kept in memory only, and missing until it has been read from disk. */
  html?: string;
  /** The structured page description of older apps. */
  code?: unknown;
  prompt: KivoAppDna;
  setup?: Record<string, unknown>;
  session?: Record<string, unknown>;
  devlog?: Record<string, unknown>;
  meta?: Record<string, unknown>;
  lifecycle?: Record<string, unknown>;
  [field: string]: unknown;
}

export type CorruptionReason = 'page-missing' | 'manifest-unreadable';

export interface KivoAppEntry {
  package: KivoAppPackage;
  /** A draft holds the place of an app whose creation has not finished. */
  status: 'active' | 'draft' | 'corrupted';
  /** Set while the status is `corrupted`. */
  corruption?: CorruptionReason;
  /** ISO 8601; empty for a draft. */
  installedAt: string;
  updatedAt: string;
}

export const appIdOf = (app: KivoAppEntry): string => app.package.manifest.id;

export const appNameOf = (app: KivoAppEntry, locale: Locale): string =>
  resolveLocalizedString(app.package.manifest.name, toEngineLocale(locale)) || appIdOf(app);

/** Only older apps keep it outside their manifest. */
export const dnaIdOf = ({ package: { manifest, meta } }: Pick<KivoAppEntry, 'package'>) =>
  lineageOf(manifest).dna_id ?? lineageOf({ meta }).dna_id;

export const emptyPrompt = (): KivoAppDna => ({ seed: { goal: '' }, current: { goal: '' } });

export const withPackage = (app: KivoAppEntry, fields: Partial<KivoAppPackage>): KivoAppEntry => ({
  ...app,
  package: { ...app.package, ...fields },
});

/** Replaces the entry of the same id in place, or appends. */
export function upsertApp(apps: KivoAppEntry[], app: KivoAppEntry): KivoAppEntry[] {
  const index = apps.findIndex((one) => appIdOf(one) === appIdOf(app));
  return index < 0 ? [...apps, app] : apps.with(index, app);
}
