/** Rollout switches. The main process holds them, and pages may read them. */
export interface FeatureFlags {
  /** The engine's app files live in the app's container, not in the engine's former store. */
  KIVOAGENT_APPDIR_REDIRECT: boolean;
  /** The agent writes app files, through the file broker. While it is off, the agent only reads. */
  FILE_BROKER: boolean;
  /** Writes the per-app lifecycle, feedback, runtime-error and violation logs. */
  LIFECYCLE_LOG_WRITER: boolean;
  APP_STORE_FILE_DRIVEN: boolean;
  /** Pushes changes of an app's health to the shell and lets repeated errors start debug runs. */
  RUNTIME_MONITOR: boolean;
  DEBUG_API_SCRIPT: boolean;
  CLI_DEBUG_BRIDGE: boolean;
  /** "off", "error", "warn" or "all"; readers take any other text as "error". */
  CONSOLE_CAPTURE_LEVEL: string;
  KIVO_SDK_IFRAME_ENABLED: boolean;
  /** The main chat runs in a frame of its own. Off by default: the chat then appears later. */
  MAIN_CHAT_IFRAME: boolean;
  AGENT_SDK_CHAT: boolean;
  SILENT_COMPILE_LOOP: boolean;
}
