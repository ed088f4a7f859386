// What the user is told about each capability at install, and which need a consent of their own.

import { ownValue } from '../records.ts';
import type { Locale } from '../texts/translator.ts';
import { getCapabilityCatalogEntry } from './catalog.ts';
import { toCapabilityName } from './legacy-permissions.ts';
import { type CapabilityTier, getCapabilityTier, type KivoCapability } from './tiers.ts';

/** A declared capability, looked up in the registry. */
export interface ResolvedCap {
  id: string;
  description: string;
  tier: CapabilityTier | 'unknown';
  auditRequired: boolean;
  /** The user must grant it on its own, never together with others. */
  preventBatchGrant?: true;
  confirmRationale?: string;
  knownByEngine: boolean;
}

type Texts = Partial<Record<KivoCapability, readonly [en: string, zh: string]>>;

/** These reach outside the app's sandbox, and nothing asks again once the app runs. */
const confirmRationales: Texts = {
  'host.process.spawn': [
    'The app can run programs on this computer with your rights.',
    '此应用可以用你的权限在这台电脑上运行程序。',
  ],
  // The gateway accepts it in place of `host.process.spawn`.
  kivoagent_invoke: [
    'The app can use the agent, and run programs on this computer with your rights.',
    '此应用可以使用智能体，并用你的权限在这台电脑上运行程序。',
  ],
  'host.process.stream': [
    'The app can run programs on this computer and exchange data with them.',
    '此应用可以在这台电脑上运行程序并与其交换数据。',
  ],
  'host.process.daemon': [
    'The app can keep programs running in the background.',
    '此应用可以让程序持续在后台运行。',
  ],
  'host.fs.external': [
    'The app can reach folders outside its own.',
    '此应用可以访问自身目录之外的文件夹。',
  ],
  'host.clipboard.read': [
    'The app can read what you copy, including passwords.',
    '此应用可以读取你复制的内容，包括密码。',
  ],
  'host.hardware.camera': ['The app can use your camera.', '此应用可以使用你的摄像头。'],
  'host.embedded_webview': [
    'The app can open websites and see what you do on them.',
    '此应用可以打开网站，并看到你在其中的操作。',
  ],
  'host.memory.read': [
    'The app can read what the agent remembers about you.',
    '此应用可以读取智能体关于你的记忆。',
  ],
};

/** For capabilities that the permission catalog doesn't describe. */
const descriptions: Texts = {
  ui: ['Show its own pages', '显示自己的界面'],
  timer: ['Run timers', '使用计时器'],
  storage: ['Save its settings', '保存自己的设置'],
  database: ['Keep its own database', '使用自己的数据库'],
  notification: ['Show notifications', '显示通知'],
  network: ['Connect to the internet', '连接互联网'],
  audio: ['Play sound', '播放声音'],
  fullscreen: ['Fill the screen', '全屏显示'],
  app_comm: ['Exchange messages with other apps', '与其他应用交换消息'],
  mcp: ['Offer tools to agents', '向智能体提供工具'],
  llm_complete: ['Send requests to your model', '向你的模型发送请求'],
  'llm:inference': ['Send requests to your model', '向你的模型发送请求'],
  secure_credential: ['Store credentials securely', '安全地保存凭据'],
  'host.storage': ['Save its own data', '保存自己的数据'],
  'host.fs.read': ['Read files in its own folder', '读取自身目录中的文件'],
  'host.fs.write': ['Write files in its own folder', '写入自身目录中的文件'],
  'host.fs.watch': ['Watch files for changes', '监听文件变化'],
  'host.network.fetch': ['Send network requests', '发送网络请求'],
  'host.clipboard.write': ['Copy to the clipboard', '写入剪贴板'],
  'host.notification.system': ['Show system notifications', '显示系统通知'],
  'host.tray': ['Show an icon in the system tray', '在系统托盘中显示图标'],
  'host.desktop.metrics': ['Read processor and memory usage', '读取处理器和内存用量'],
  'background:wake': ['Wake up in the background', '在后台被唤醒'],
  'system:wake': ['Wake up on system events', '在系统事件发生时被唤醒'],
  'system:notify-action': ['React to clicks on its notifications', '响应对其通知的点击'],
  'fs:bookmark': ['Remember the files and folders that you chose', '记住你选择的文件和文件夹'],
  device_control: ['Control connected devices', '控制已连接的设备'],
  usb: ['Use USB devices', '使用 USB 设备'],
  serial: ['Use devices on a serial port', '使用串口设备'],
  hid: ['Use input devices, such as scanners and game controllers', '使用扫码枪、手柄等输入设备'],
  bluetooth: ['Find and read Bluetooth devices', '查找和读取蓝牙设备'],
  bluetooth_write: ['Control Bluetooth devices', '控制蓝牙设备'],
  lan_discover: ['Find devices in your local network', '查找局域网中的设备'],
  lan_advertise: ['Announce itself in your local network', '在局域网中公布自己'],
  lan_socket: ['Exchange data with devices in your local network', '与局域网中的设备交换数据'],
  lan_broadcast: ['Send to all devices in your local network', '向局域网中的所有设备发送数据'],
  webrtc_lan: ['Connect directly to other devices', '与其他设备直接连接'],
  webrtc_screen: ['Share your screen', '共享你的屏幕'],
  'phone.android': ['Use connected Android phones', '使用已连接的安卓手机'],
  'phone.ios': ['Use connected iPhones', '使用已连接的 iPhone'],
  'host.fs.external': ['Reach folders outside its own', '访问自身目录之外的文件夹'],
  'host.process.spawn': [
    'Run programs on this computer with your rights',
    '用你的权限在这台电脑上运行程序',
  ],
  'host.process.daemon': ['Keep programs running in the background', '让程序在后台持续运行'],
  'host.process.stream': ['Run programs and exchange data with them', '运行程序并与其交换数据'],
  'host.clipboard.read': ['Read what you copy, including passwords', '读取你复制的内容，包括密码'],
  'host.hardware.camera': ['Use your camera', '使用你的摄像头'],
  'host.embedded_webview': [
    'Open websites and see what you do on them',
    '打开网站，并看到你在其中的操作',
  ],
  'host.memory.read': ['Read what the agent remembers about you', '读取智能体关于你的记忆'],
  'connector.feishu.auth': ['Sign in with your Feishu/Lark account', '使用你的飞书/Lark 账号登录'],
  'connector.feishu.im': ['Read and send Feishu/Lark messages', '读取和发送飞书/Lark 消息'],
  'connector.feishu.contact': ['Look up your Feishu/Lark contacts', '查询你的飞书/Lark 联系人'],
};

export function resolveCapability(id: string, locale: Locale = 'en'): ResolvedCap {
  const name = toCapabilityName(id);
  const tier = getCapabilityTier(name);
  if (!tier) {
    const description = '(unknown capability — not in engine registry)';
    return { id, description, tier: 'unknown', auditRequired: false, knownByEngine: false };
  }
  const textIn = (texts: Texts) => ownValue(texts, name)?.[locale === 'zh' ? 1 : 0];
  const catalogText =
    getCapabilityCatalogEntry(name)?.description[locale === 'zh' ? 'zh-CN' : 'en'];
  const confirmRationale = textIn(confirmRationales);
  return {
    id,
    description: catalogText ?? textIn(descriptions) ?? '',
    tier,
    auditRequired: tier !== 'auto',
    ...(confirmRationale && { preventBatchGrant: true, confirmRationale }),
    knownByEngine: true,
  };
}
