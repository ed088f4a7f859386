// Which capabilities a user can switch off for an app.
import { CAPABILITY_OF_PERMISSION } from '../browser/permissions.ts';
import { toCapabilityName } from './legacy-permissions.ts';
import { getCapabilityTier, type KivoCapability } from './tiers.ts';

/** Apps may declare these, but nothing checks them when the app runs. */
const UNCHECKED: readonly KivoCapability[] = [
  'ui',
  'timer',
  'audio',
  'mcp',
  'background_task',
  'domain_seed',
  'device_control',
  'webrtc_screen',
  'host.fs.watch',
  'host.hardware.camera',
  'host.tray',
  'system:wake',
  'system:notify-action',
  'llm:inference',
];

const browserPermissions = new Set(Object.values(CAPABILITY_OF_PERMISSION));
const isUnchecked = (name: string) => UNCHECKED.some((unchecked) => unchecked === name);

/** False if it would make no difference to the app whether the user allows the capability. */
export function canBeSwitchedOff(declared: string): boolean {
  const name = toCapabilityName(declared);
  if (browserPermissions.has(name)) return true;
  return getCapabilityTier(name) !== undefined && !isUnchecked(name);
}
