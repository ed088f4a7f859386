import { getAppPermissions } from '../app-access/permission-store.ts';
import { readServedManifest } from './served-folder.ts';

const DEVICES = ['camera', 'microphone'];

/**
 * The browser asks for camera, microphone and screen with one permission. For an app that may use
 * only some of them, this header excludes the rest, so that the request can be granted.
 */
export function buildMediaPolicyHeader(appId: string, folder: string): Record<string, string> {
  const declared = readServedManifest(folder)?.capabilities;
  const isOn = (capability: string) => getAppPermissions().isAllowed(appId, capability);
  const has = (capability: string) =>
    Array.isArray(declared) && declared.includes(capability) && isOn(capability);
  const hasAll = has('media_capture');
  if (hasAll ? DEVICES.every(isOn) : !DEVICES.some(has)) return {};
  const excluded = hasAll
    ? DEVICES.filter((device) => !isOn(device))
    : [...DEVICES.filter((device) => !has(device)), 'display-capture'];
  return { 'permissions-policy': excluded.map((feature) => `${feature}=()`).join(', ') };
}
