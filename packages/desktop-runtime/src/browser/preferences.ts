import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';

/** The browser's own number for "never". */
const NEVER = 2;

/**
 * Call it before the browser starts. Otherwise it connects to servers that a page merely names
 * (`preconnect`, `dns-prefetch`, speculation rules), which no content policy prevents: a host name can hold data.
 */
export function switchOffNetworkPrediction(profileFolder: string): void {
  const file = join(profileFolder, 'Default', 'Preferences');
  // The browser itself replaces a damaged file.
  const preferences = existsSync(file) ? readJsonObject<Preferences>(file) : {};
  if (!preferences || preferences.net?.network_prediction_options === NEVER) return;
  const net = { ...preferences.net, network_prediction_options: NEVER };
  try {
    replaceFileSync(file, JSON.stringify({ ...preferences, net }), { mode: 0o600 });
  } catch (error) {
    // With a full disk, the program still has to start.
    console.warn('[desktop-runtime] the network prediction stays on:', error);
  }
}

interface Preferences {
  net?: { network_prediction_options?: number };
}
