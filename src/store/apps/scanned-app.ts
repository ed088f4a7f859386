// Turns a record of the main process's folder scan into a registry entry.
import type { ScannedAppEntry } from '../../../contracts/ipc/apps-index.ts';
import { withTranslations } from '../../../contracts/locales.ts';
import { isRecord } from '../../../contracts/records.ts';
import { type AppName, emptyPrompt, type KivoAppEntry, type KivoAppPackage } from './app-entry.ts';
import { customNames } from './app-storage.ts';

const draftLabel = /^(?:未完成|unfinished)\s*[:：]\s*/i;

export function normalizeScannedAppForStore(scanned: ScannedAppEntry): KivoAppEntry {
  const { appId, status, installedAt, updatedAt } = scanned;
  const { manifest, prompt = emptyPrompt(), ...rest } = scanned.package as Partial<KivoAppPackage>;
  const stored = withTranslations(manifest?.name, manifest?.localized_name);
  const description = withTranslations(manifest?.description, manifest?.localized_description) as
    | AppName
    | undefined;
  const name = customNames.get(appId) ?? cleanName(stored, appId);
  return {
    package: {
      ...rest,
      // The folder name wins over the id that the manifest claims.
      manifest: {
        ...manifest,
        id: appId,
        name,
        ...(description && { description }),
        version: manifest?.version ?? '1.0.0',
      },
      prompt,
    },
    status,
    installedAt,
    updatedAt,
  };
}

function cleanName(name: unknown, appId: string): AppName {
  const clean = (text: string) => text.replace(draftLabel, '').trim() || appId;
  if (typeof name === 'string') return clean(name);
  if (!isRecord(name)) return appId;
  const texts = Object.entries(name).flatMap(([locale, text]) =>
    typeof text === 'string' ? [[locale, clean(text)] as const] : [],
  );
  return Object.fromEntries(texts);
}
