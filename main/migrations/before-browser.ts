// Loaded before the browser starts, so it only checks whether there is work.
import { existsSync } from 'node:fs';
import { bootLog, describeError } from '../core/boot-diagnostics.ts';
import { readDevInstanceInfo } from '../core/developer-instance.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getBrandMarkerPath, hasFormerUserData, markNoFormerData } from './brand-marker.ts';
import { logResult } from './log-result.ts';

/** Runs under the single-instance lock, before anything opens the user's files. Never throws. */
export async function migrateFormerBrand(): Promise<void> {
  try {
    if (existsSync(getBrandMarkerPath()) || readDevInstanceInfo(getUserDataDir()).enabled) return;
    if (!hasFormerUserData()) return markNoFormerData();
    console.log('Copying the data of an earlier version. This may take a while.');
    const { migrateQuarnstrellUserData } = await import('./former-brand.ts');
    logResult('former brand', await migrateQuarnstrellUserData());
  } catch (error) {
    bootLog(`[migrations] former brand: the next start continues. ${describeError(error)}`, 'WARN');
  }
}
