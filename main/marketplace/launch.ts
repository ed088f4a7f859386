// What happens once per start: the launch events, and asking the service whether it still supports
// this version.
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isWebAddress } from '../../contracts/marketplace/marketplace-url.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { getAppVersion } from '../core/app-version.ts';
import { getUserDataDir } from '../core/paths.ts';
import { pushToShell } from '../ipc/push.ts';
import { trackEvent } from '../logs/analytics.ts';
import { sendReportsTo } from '../logs/service-address.ts';
import { loadConfig } from './config.ts';
import { marketFetch } from './market-fetch.ts';

const LAUNCH_MARKER = '.kivostrell-launched';

export function recordLaunch(): void {
  sendReportsTo(loadConfig().base_url);
  trackEvent('app_launch');
  const marker = join(getUserDataDir(), LAUNCH_MARKER);
  if (existsSync(marker)) return;
  trackEvent('app_first_launch');
  try {
    writeFileSync(marker, new Date().toISOString());
  } catch {
    // The next start counts as the first one again.
  }
}

/** Sends at most one notice. A service that cannot be reached causes none. */
export async function checkCompatibility(): Promise<void> {
  const result = await marketFetch(loadConfig().base_url, '/api/marketplace/compat');
  if (!result.ok || !isRecord(result.body)) return;
  const { min_version, recommended_version, message, upgrade_url } = result.body;
  const { default: semver } = await import('semver');
  const current_version = getAppVersion();
  const isNewer = (version: unknown): version is string =>
    isText(version) &&
    [version, current_version].every((one) => semver.valid(one)) &&
    semver.gt(version, current_version);
  const notice = {
    current_version,
    ...(isText(message) && { message }),
    ...(isText(upgrade_url) && isWebAddress(upgrade_url) && { upgrade_url }),
  };
  if (isNewer(min_version)) {
    pushToShell('marketplace:upgrade-required', { ...notice, min_version });
  } else if (isNewer(recommended_version)) {
    pushToShell('marketplace:upgrade-available', { ...notice, recommended_version });
  }
}
