// Rollout switches. `KIVOSTRELL_FLAGS="NAME=1,OTHER=0"` overrides them for one run of the program.
import type { FeatureFlags } from '../../contracts/feature-flags.ts';

const defaults: Readonly<FeatureFlags> = {
  KIVOAGENT_APPDIR_REDIRECT: true,
  FILE_BROKER: true,
  LIFECYCLE_LOG_WRITER: true,
  APP_STORE_FILE_DRIVEN: false,
  RUNTIME_MONITOR: false,
  DEBUG_API_SCRIPT: false,
  CLI_DEBUG_BRIDGE: true,
  CONSOLE_CAPTURE_LEVEL: 'error',
  KIVO_SDK_IFRAME_ENABLED: true,
  MAIN_CHAT_IFRAME: false,
  AGENT_SDK_CHAT: false,
  SILENT_COMPILE_LOOP: false,
};

let flags: Readonly<FeatureFlags> | undefined;

/** The feature flags. The environment is read once, at the first call. */
export function getFlags(): Readonly<FeatureFlags> {
  flags ??= flagsFrom(process.env.KIVOSTRELL_FLAGS);
  return flags;
}

export function flagsFrom(overrides = ''): FeatureFlags {
  const result: Record<string, boolean | string> = { ...defaults };
  for (const pair of overrides.split(',')) {
    const [name = '', value] = pair.split('=', 2).map((part) => part.trim());
    if (value === undefined || !Object.hasOwn(defaults, name)) continue;
    const isText = typeof result[name] === 'string';
    result[name] = isText ? value : value === '1' || value === 'true';
  }
  return result as unknown as FeatureFlags;
}
