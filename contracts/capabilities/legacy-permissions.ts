import { ownValue } from '../records.ts';

/** Maps legacy permission names to their ids in the capability registry. */
export const LEGACY_PERMISSION_CAPABILITY_MAP: Readonly<Record<string, string>> = {
  ui: 'tool:legacy.ui',
  timer: 'tool:legacy.timer',
  storage: 'tool:legacy.storage',
  notification: 'tool:legacy.notification',
  network: 'tool:legacy.network',
  audio: 'tool:legacy.audio',
  fullscreen: 'tool:legacy.fullscreen',
  app_comm: 'tool:legacy.app_comm',
  database: 'tool:legacy.database',
  clipboard: 'tool:legacy.clipboard',
  microphone: 'tool:legacy.microphone',
  camera: 'tool:legacy.camera',
  location: 'tool:legacy.location',
  media_capture: 'tool:legacy.media_capture',
  filesystem: 'tool:legacy.filesystem',
  local_network: 'tool:legacy.local_network',
  lan_network: 'tool:legacy.lan_network',
  lan_listen: 'tool:legacy.lan_listen',
  background_task: 'tool:legacy.background_task',
  auth: 'tool:legacy.auth',
  kivoagent_invoke: 'tool:legacy.kivoagent_invoke',
  kivoagent_event: 'tool:legacy.kivoagent_event',
  agent_push: 'tool:legacy.agent_push',
  domain_seed: 'tool:legacy.domain_seed',
  device_control: 'tool:legacy.device_control',
  secure_credential: 'tool:legacy.secure_credential',
  usb: 'tool:legacy.usb',
  serial: 'tool:legacy.serial',
  hid: 'tool:legacy.hid',
  bluetooth: 'tool:legacy.bluetooth',
  bluetooth_write: 'tool:legacy.bluetooth_write',
  lan_discover: 'tool:legacy.lan_discover',
  lan_advertise: 'tool:legacy.lan_advertise',
  lan_socket: 'tool:legacy.lan_socket',
  lan_broadcast: 'tool:legacy.lan_broadcast',
  webrtc_lan: 'tool:legacy.webrtc_lan',
  webrtc_screen: 'tool:legacy.webrtc_screen',
  'phone.android': 'tool:legacy.phone.android',
  'phone.ios': 'tool:legacy.phone.ios',
  mcp: 'tool:legacy.mcp',
  'host.storage': 'host:storage',
  'host.fs.read': 'host:fs.read',
  'host.fs.write': 'host:fs.write',
  'host.process.spawn': 'host:process.spawn',
  'host.process.daemon': 'host:process.daemon',
  'host.network.fetch': 'host:network.fetch',
  'host.clipboard.read': 'host:clipboard.read',
  'host.clipboard.write': 'host:clipboard.write',
  'host.hardware.camera': 'host:hardware.camera',
  'host.fs.external': 'host:fs.external',
  'host.process.stream': 'host:process.stream',
  'host.fs.watch': 'host:fs.watch',
  'host.notification.system': 'host:notification.system',
  'host.tray': 'host:tray',
  'host.embedded_webview': 'host:embedded_webview',
  'host.memory.read': 'host:memory.read',
  'connector.feishu.auth': 'host:connector.feishu.auth',
  'connector.feishu.im': 'host:connector.feishu.im',
  'connector.feishu.contact': 'host:connector.feishu.contact',
  'connector.feishu.team_context': 'host:connector.feishu.team_context',
  'system:wake': 'host:system.wake',
  'system:notify-action': 'host:system.notify-action',
  'background:wake': 'host:background.wake',
  'fs:bookmark': 'host:fs.bookmark',
  'llm:inference': 'host:llm.inference',
};

const permissionOfId = new Map(
  Object.entries(LEGACY_PERMISSION_CAPABILITY_MAP).map(([name, id]) => [id, name]),
);

/** A manifest may declare a capability by its name or by its registry id. */
export const toCapabilityName = (declared: string) => permissionOfId.get(declared) ?? declared;

/** Undefined without a list. A manifest translated from version 2 has it under `v2_permissions`. */
export function declaredCapabilities(manifest: Record<string, unknown> = {}): string[] | undefined {
  const lists = [manifest.capabilities, manifest.v2_permissions].filter(Array.isArray);
  return lists.length > 0 ? lists.flat().filter((name) => typeof name === 'string') : undefined;
}

export function registryIdOfPermission(permission: string): string | undefined {
  return ownValue(LEGACY_PERMISSION_CAPABILITY_MAP, permission);
}
