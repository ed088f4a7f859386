// Turns a record of the main process's folder scan into a registry entry.
import type { ScannedAppEntry } from '../../../contracts/ipc/apps-index.ts';
import { isRecord } from '../../../contracts/records.ts';
import { type AppName, emptyPrompt, type KivoAppEntry, type KivoAppPackage } from './app-entry.ts';
import { customNames } from './app-storage.ts';

const draftLabel = /^(?:未完成|unfinished)\s*[:：]\s*/i;

export function normalizeScannedAppForStore(scanned: ScannedAppEntry): KivoAppEntry {
  const { appId, status, installedAt, updatedAt } = scanned;
  const { manifest, prompt = emptyPrompt(), ...rest } = scanned.package as Partial<KivoAppPackage>;
  // A v2 manifest's name is a plain string, so its translations stand in a field of their own.
  const translations = manifest?.localized_name;
  const stored = isRecord(translations) ? { en: manifest?.name, ...translations } : manifest?.name;
  const name = customNames.get(appId) ?? cleanName(stored, appId);
  return {
    package: {
      ...rest,
      // The folder name wins over the id that the manifest claims.
      manifest: { ...manifest, id: appId, name, version: manifest?.version ?? '1.0.0' },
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
