import { ownValue } from '../records.ts';

/**
 * "prompt": the user approves it first; "bridge": the main process serves it through the host
 * bridge; "auto": declaring it is enough.
 */
export type CapabilityTier = 'prompt' | 'bridge' | 'auto';

/** All known capabilities. Names that an app declares but that are not listed here are dropped. */
export const CAPABILITY_TIERS = {
  ui: 'auto',
  timer: 'auto',
  storage: 'auto',
  database: 'auto',
  notification: 'auto',
  network: 'auto',
  audio: 'auto',
  fullscreen: 'auto',
  app_comm: 'auto',
  mcp: 'auto',

  clipboard: 'prompt',
  microphone: 'prompt',
  camera: 'prompt',
  location: 'prompt',
  media_capture: 'prompt',
  filesystem: 'prompt',
  local_network: 'prompt',
  lan_network: 'prompt',
  lan_listen: 'prompt',
  background_task: 'prompt',
  auth: 'prompt',
  kivoagent_invoke: 'prompt',
  kivoagent_event: 'prompt',
  llm_complete: 'prompt',
  agent_push: 'prompt',
  domain_seed: 'prompt',
  device_control: 'prompt',
  secure_credential: 'prompt',
  usb: 'prompt',
  serial: 'prompt',
  hid: 'prompt',
  bluetooth: 'prompt',
  bluetooth_write: 'prompt',
  lan_discover: 'prompt',
  lan_advertise: 'prompt',
  lan_socket: 'prompt',
  lan_broadcast: 'prompt',
  webrtc_lan: 'prompt',
  webrtc_screen: 'prompt',
  'phone.android': 'prompt',
  'phone.ios': 'prompt',

  'host.storage': 'bridge',
  'host.fs.read': 'bridge',
  'host.fs.write': 'bridge',
  'host.fs.external': 'bridge',
  'host.fs.watch': 'bridge',
  'host.process.spawn': 'bridge',
  'host.process.daemon': 'bridge',
  'host.process.stream': 'bridge',
  'host.network.fetch': 'bridge',
  'host.clipboard.read': 'bridge',
  'host.clipboard.write': 'bridge',
  'host.hardware.camera': 'bridge',
  'host.notification.system': 'bridge',
  'host.tray': 'bridge',
  'host.embedded_webview': 'bridge',
  'host.memory.read': 'bridge',
  'host.desktop.metrics': 'bridge',
  'connector.feishu.auth': 'bridge',
  'connector.feishu.im': 'bridge',
  'connector.feishu.contact': 'bridge',
  'connector.feishu.team_context': 'bridge',
  'system:wake': 'bridge',
  'system:notify-action': 'bridge',
  'background:wake': 'bridge',
  'fs:bookmark': 'bridge',
  'llm:inference': 'bridge',
} as const satisfies Record<string, CapabilityTier>;

export type KivoCapability = keyof typeof CAPABILITY_TIERS;

export function getCapabilityTier(capability: string): CapabilityTier | undefined {
  return ownValue<CapabilityTier>(CAPABILITY_TIERS, capability);
}

export function isPromptCapability(capability: string): boolean {
  return getCapabilityTier(capability) === 'prompt';
}
