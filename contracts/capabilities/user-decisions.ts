// Which capabilities a user can switch off for an app.
import { CAPABILITY_OF_PERMISSION } from '../browser/permissions.ts';
import { ownValue } from '../records.ts';
import { toCapabilityName } from './legacy-permissions.ts';
import { capabilityRecords } from './records.ts';

const browserPermissions = new Set(Object.values(CAPABILITY_OF_PERMISSION));

/** False if it would make no difference to the app whether the user allows the capability. */
export function canBeSwitchedOff(declared: string): boolean {
  const name = toCapabilityName(declared);
  if (browserPermissions.has(name)) return true;
  const record = ownValue(capabilityRecords, name);
  return record !== undefined && !record.isUnchecked;
}
