import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';

/** The browser's own number for "never". */
const NEVER = 2;

/**
 * Call it before the browser starts. Otherwise it connects to servers that a page merely names
 * (`preconnect`, `dns-prefetch`, speculation rules), which no content policy prevents: a host name can hold data.
 * It would also print an app's inner address below each invoice; the print dialog can still switch that on.
 */
export function setBrowserPreferences(profileFolder: string): void {
  const file = join(profileFolder, 'Default', 'Preferences');
  // The browser itself replaces a damaged file.
  const preferences = existsSync(file) ? readJsonObject<Preferences>(file) : {};
  if (!preferences) return;
  const { net, printing } = preferences;
  if (net?.network_prediction_options === NEVER && printing?.print_header_footer === false) return;
  const changed = {
    ...preferences,
    net: { ...net, network_prediction_options: NEVER },
    printing: { ...printing, print_header_footer: false },
  };
  try {
    replaceFileSync(file, JSON.stringify(changed), { mode: 0o600 });
  } catch (error) {
    // With a full disk, the program still has to start.
    console.warn('[desktop-runtime] the browser keeps its own preferences:', error);
  }
}

interface Preferences {
  net?: { network_prediction_options?: number };
  printing?: { print_header_footer?: boolean };
}
