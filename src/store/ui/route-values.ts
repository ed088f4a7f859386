// The live model route in the shell's storage. Its API key is in the main process.
import { readPreference, writePreference } from './preferences.ts';

export const CANONICAL_LS_KEYS = [
  'kivoagent-provider-label',
  'kivoagent-config-mode',
  'kivoagent-connection-mode',
  'kivoagent-provider',
  'kivoagent-model',
  'kivoagent-base-url',
  'kivoagent-protocol',
  'kivoagent-endpoint-path',
] as const;
export type RouteKey = (typeof CANONICAL_LS_KEYS)[number];

/** Empty if nothing is stored. */
export const readRouteValue = (key: RouteKey): string => readPreference(key) ?? '';
export const writeRouteValue = (key: RouteKey, value: string) => writePreference(key, value);
