// What apps may declare. This table is the only place that knows a capability: its name, its texts, and
// when the user is asked. Names that an app declares but that are not listed here are dropped.

/**
 * "prompt": it concerns the user's own things; "bridge": the main process serves it through the host
 * bridge; "auto": it stays within the app.
 */
export type CapabilityTier = 'prompt' | 'bridge' | 'auto';

interface CapabilityRecord {
  tier: CapabilityTier;
  /** In the capability registry. Manifests may declare it by this id as well. */
  id?: string;
  /**
   * When the user has to agree to it. "install": in the dialog of an import, or else when the app first
   * uses it; "use": at the first use; "action": before some of its actions, which ask by themselves.
   * Without it, the declaration is enough.
   */
  asks?: 'install' | 'use' | 'action';
  /** Nothing checks it when the app runs, so that a switch for it would do nothing. */
  isUnchecked?: true;
  /** Names it, in English and Chinese. */
  title: readonly [en: string, zh: string];
  /** Completes "The app can …". */
  description: readonly [en: string, zh: string];
}

export const CAPABILITIES = {
  ui: {
    tier: 'auto',
    id: 'tool:legacy.ui',
    isUnchecked: true,
    title: ['Pages', '界面'],
    description: ['Show its own pages', '显示自己的界面'],
  },
  timer: {
    tier: 'auto',
    id: 'tool:legacy.timer',
    isUnchecked: true,
    title: ['Timers', '定时器'],
    description: ['Run timers', '使用计时器'],
  },
  storage: {
    tier: 'auto',
    id: 'tool:legacy.storage',
    title: ['Storage', '本地存储'],
    description: ['Save its settings', '保存自己的设置'],
  },
  database: {
    tier: 'auto',
    id: 'tool:legacy.database',
    title: ['Database', '数据库'],
    description: ['Keep its own database', '使用自己的数据库'],
  },
  notification: {
    tier: 'auto',
    id: 'tool:legacy.notification',
    title: ['Notifications', '通知'],
    description: ['Show notifications', '显示通知'],
  },
  network: {
    tier: 'auto',
    id: 'tool:legacy.network',
    title: ['Network', '网络访问'],
    description: ['Connect to the internet', '连接互联网'],
  },
  audio: {
    tier: 'auto',
    id: 'tool:legacy.audio',
    isUnchecked: true,
    title: ['Sound', '声音'],
    description: ['Play sound', '播放声音'],
  },
  fullscreen: {
    tier: 'auto',
    id: 'tool:legacy.fullscreen',
    title: ['Full screen', '全屏'],
    description: ['Fill the screen', '全屏显示'],
  },
  app_comm: {
    tier: 'auto',
    id: 'tool:legacy.app_comm',
    title: ['App Communication', '应用通信'],
    description: ['Exchange messages with other apps', '与其他应用交换消息'],
  },
  mcp: {
    tier: 'auto',
    id: 'tool:legacy.mcp',
    isUnchecked: true,
    title: ['Tools for Agents', '智能体工具'],
    description: ['Offer tools to agents', '向智能体提供工具'],
  },
  clipboard: {
    tier: 'prompt',
    id: 'tool:legacy.clipboard',
    asks: 'use',
    title: ['Clipboard Access', '剪贴板访问'],
    description: [
      'Read and write your clipboard, including passwords that you copy',
      '读取和写入剪贴板，包括你复制的密码',
    ],
  },
  microphone: {
    tier: 'prompt',
    id: 'tool:legacy.microphone',
    title: ['Microphone Access', '麦克风访问'],
    description: ['Record audio from your microphone', '通过麦克风录制音频'],
  },
  camera: {
    tier: 'prompt',
    id: 'tool:legacy.camera',
    title: ['Camera Access', '摄像头访问'],
    description: ['Access your camera for photo or video capture', '使用摄像头拍照或录像'],
  },
  location: {
    tier: 'prompt',
    id: 'tool:legacy.location',
    title: ['Location Access', '位置访问'],
    description: ['Determine your approximate location', '获取你的大致位置信息'],
  },
  media_capture: {
    tier: 'prompt',
    id: 'tool:legacy.media_capture',
    title: ['Screen Capture', '屏幕录制'],
    description: ['Capture your screen or application windows', '录制屏幕或应用窗口'],
  },
  filesystem: {
    tier: 'prompt',
    id: 'tool:legacy.filesystem',
    title: ['File System Access', '文件系统访问'],
    description: ['Open and save files on your computer', '在你的电脑上打开和保存文件'],
  },
  local_network: {
    tier: 'prompt',
    id: 'tool:legacy.local_network',
    title: ['Local Network', '本地网络'],
    description: ['Connect to services running on this computer', '连接到本机运行的服务'],
  },
  lan_network: {
    tier: 'prompt',
    id: 'tool:legacy.lan_network',
    title: ['LAN Network', '局域网访问'],
    description: ['Connect to devices in your local network', '连接局域网中的设备'],
  },
  lan_listen: {
    tier: 'prompt',
    id: 'tool:legacy.lan_listen',
    title: ['LAN Server', '局域网服务端'],
    description: ['Accept connections from devices in your local network', '接受局域网设备的连接'],
  },
  background_task: {
    tier: 'prompt',
    id: 'tool:legacy.background_task',
    isUnchecked: true,
    title: ['Background Tasks', '后台任务'],
    description: [
      'Run scheduled tasks when the app is not in foreground',
      '在应用不在前台时运行定时任务',
    ],
  },
  auth: {
    tier: 'prompt',
    id: 'tool:legacy.auth',
    title: ['Authentication', '身份认证'],
    description: ['Sign in to external services on your behalf', '代表你登录外部服务'],
  },
  kivoagent_invoke: {
    tier: 'prompt',
    id: 'tool:legacy.kivoagent_invoke',
    asks: 'install',
    title: ['AI Inference', 'AI 推理'],
    description: [
      'Use the agent, and run programs on this computer with your rights',
      '使用智能体，并用你的权限在这台电脑上运行程序',
    ],
  },
  kivoagent_event: {
    tier: 'prompt',
    id: 'tool:legacy.kivoagent_event',
    title: ['AI Event Push', 'AI 事件推送'],
    description: ['Tell the agent what happens in it', '把应用内发生的事告诉智能体'],
  },
  llm_complete: {
    tier: 'prompt',
    title: ['Your Model', '你的模型'],
    description: ['Send requests to your model', '向你的模型发送请求'],
  },
  agent_push: {
    tier: 'prompt',
    id: 'tool:legacy.agent_push',
    asks: 'action',
    title: ['AI Async Callback', 'AI 异步回调'],
    description: [
      'Have the agent work on a schedule, and receive the results while it is closed',
      '让智能体按计划工作，并在应用关闭时接收结果',
    ],
  },
  domain_seed: {
    tier: 'prompt',
    id: 'tool:legacy.domain_seed',
    isUnchecked: true,
    title: ['Domain Knowledge', '领域知识注入'],
    description: ['Teach the agent its vocabulary', '向智能体介绍它的术语'],
  },
  device_control: {
    tier: 'prompt',
    id: 'tool:legacy.device_control',
    isUnchecked: true,
    title: ['Device Control', '设备控制'],
    description: ['Control connected devices', '控制已连接的设备'],
  },
  secure_credential: {
    tier: 'prompt',
    id: 'tool:legacy.secure_credential',
    title: ['Secure Credentials', '安全凭证'],
    description: ['Store credentials securely', '安全地保存凭据'],
  },
  usb: {
    tier: 'prompt',
    id: 'tool:legacy.usb',
    title: ['USB Devices', 'USB 设备'],
    description: ['Use USB devices', '使用 USB 设备'],
  },
  serial: {
    tier: 'prompt',
    id: 'tool:legacy.serial',
    title: ['Serial Port', '串口'],
    description: ['Use devices on a serial port', '使用串口设备'],
  },
  hid: {
    tier: 'prompt',
    id: 'tool:legacy.hid',
    title: ['Input Devices', '输入设备'],
    description: [
      'Use input devices, such as scanners and game controllers',
      '使用扫码枪、手柄等输入设备',
    ],
  },
  bluetooth: {
    tier: 'prompt',
    id: 'tool:legacy.bluetooth',
    title: ['Bluetooth', '蓝牙'],
    description: ['Find and read Bluetooth devices', '查找和读取蓝牙设备'],
  },
  bluetooth_write: {
    tier: 'prompt',
    id: 'tool:legacy.bluetooth_write',
    title: ['Bluetooth Control', '蓝牙控制'],
    description: ['Control Bluetooth devices', '控制蓝牙设备'],
  },
  lan_discover: {
    tier: 'prompt',
    id: 'tool:legacy.lan_discover',
    title: ['Finding Devices', '发现设备'],
    description: ['Find devices in your local network', '查找局域网中的设备'],
  },
  lan_advertise: {
    tier: 'prompt',
    id: 'tool:legacy.lan_advertise',
    title: ['Being Found', '被发现'],
    description: ['Announce itself in your local network', '在局域网中公布自己'],
  },
  lan_socket: {
    tier: 'prompt',
    id: 'tool:legacy.lan_socket',
    title: ['Local Connections', '局域网连接'],
    description: ['Exchange data with devices in your local network', '与局域网中的设备交换数据'],
  },
  lan_broadcast: {
    tier: 'prompt',
    id: 'tool:legacy.lan_broadcast',
    title: ['Local Broadcasts', '局域网广播'],
    description: ['Send to all devices in your local network', '向局域网中的所有设备发送数据'],
  },
  webrtc_lan: {
    tier: 'prompt',
    id: 'tool:legacy.webrtc_lan',
    title: ['Direct Connections', '直接连接'],
    description: ['Connect directly to other devices', '与其他设备直接连接'],
  },
  webrtc_screen: {
    tier: 'prompt',
    id: 'tool:legacy.webrtc_screen',
    isUnchecked: true,
    title: ['Screen Sharing', '屏幕共享'],
    description: ['Share your screen', '共享你的屏幕'],
  },
  'phone.android': {
    tier: 'prompt',
    id: 'tool:legacy.phone.android',
    title: ['Android Phones', '安卓手机'],
    description: ['Use connected Android phones', '使用已连接的安卓手机'],
  },
  'phone.ios': {
    tier: 'prompt',
    id: 'tool:legacy.phone.ios',
    title: ['iPhones', 'iPhone'],
    description: ['Use connected iPhones', '使用已连接的 iPhone'],
  },
  'host.storage': {
    tier: 'bridge',
    id: 'host:storage',
    title: ['Storage', '本地存储'],
    description: ['Save its own data', '保存自己的数据'],
  },
  'host.fs.read': {
    tier: 'bridge',
    id: 'host:fs.read',
    title: ['Reading Its Files', '读取文件'],
    description: ['Read files in its own folder', '读取自身目录中的文件'],
  },
  'host.fs.write': {
    tier: 'bridge',
    id: 'host:fs.write',
    title: ['Writing Its Files', '写入文件'],
    description: ['Write files in its own folder', '写入自身目录中的文件'],
  },
  'host.fs.external': {
    tier: 'bridge',
    id: 'host:fs.external',
    asks: 'install',
    title: ['Other Folders', '其他文件夹'],
    description: ['Reach folders outside its own', '访问自身目录之外的文件夹'],
  },
  'host.fs.watch': {
    tier: 'bridge',
    id: 'host:fs.watch',
    isUnchecked: true,
    title: ['Watching Files', '监听文件'],
    description: ['Watch files for changes', '监听文件变化'],
  },
  'host.process.spawn': {
    tier: 'bridge',
    id: 'host:process.spawn',
    asks: 'install',
    title: ['Programs on This Computer', '电脑上的程序'],
    description: [
      'Run programs on this computer with your rights',
      '用你的权限在这台电脑上运行程序',
    ],
  },
  'host.process.daemon': {
    tier: 'bridge',
    id: 'host:process.daemon',
    asks: 'install',
    title: ['Programs in the Background', '后台程序'],
    description: [
      'Keep programs running in the background, with your rights',
      '用你的权限让程序在后台持续运行',
    ],
  },
  'host.process.stream': {
    tier: 'bridge',
    id: 'host:process.stream',
    asks: 'install',
    title: ['Running Programs', '运行程序'],
    description: [
      'Run programs on this computer and exchange data with them',
      '在这台电脑上运行程序并与其交换数据',
    ],
  },
  'host.network.fetch': {
    tier: 'bridge',
    id: 'host:network.fetch',
    title: ['Network Requests', '网络请求'],
    description: ['Send network requests', '发送网络请求'],
  },
  'host.clipboard.read': {
    tier: 'bridge',
    id: 'host:clipboard.read',
    asks: 'use',
    title: ['Reading the Clipboard', '读取剪贴板'],
    description: ['Read what you copy, including passwords', '读取你复制的内容，包括密码'],
  },
  'host.clipboard.write': {
    tier: 'bridge',
    id: 'host:clipboard.write',
    title: ['Copying', '写入剪贴板'],
    description: ['Copy to the clipboard', '写入剪贴板'],
  },
  'host.hardware.camera': {
    tier: 'bridge',
    id: 'host:hardware.camera',
    isUnchecked: true,
    title: ['Camera', '摄像头'],
    description: ['Use your camera', '使用你的摄像头'],
  },
  'host.notification.system': {
    tier: 'bridge',
    id: 'host:notification.system',
    title: ['Notifications', '通知'],
    description: ['Show system notifications', '显示系统通知'],
  },
  'host.tray': {
    tier: 'bridge',
    id: 'host:tray',
    isUnchecked: true,
    title: ['Tray Icon', '托盘图标'],
    description: ['Show an icon in the system tray', '在系统托盘中显示图标'],
  },
  'host.embedded_webview': {
    tier: 'bridge',
    id: 'host:embedded_webview',
    asks: 'install',
    title: ['Embedded Browser', '内嵌浏览器'],
    description: ['Open websites and see what you do on them', '打开网站，并看到你在其中的操作'],
  },
  'host.memory.read': {
    tier: 'bridge',
    id: 'host:memory.read',
    asks: 'install',
    title: ['The Agent’s Memory', '智能体的记忆'],
    description: ['Read what the agent remembers about you', '读取智能体关于你的记忆'],
  },
  'host.desktop.metrics': {
    tier: 'bridge',
    title: ['Computer Load', '电脑负载'],
    description: ['Read processor and memory usage', '读取处理器和内存用量'],
  },
  'connector.feishu.auth': {
    tier: 'bridge',
    id: 'host:connector.feishu.auth',
    title: ['Feishu/Lark Sign-in', '飞书/Lark 登录'],
    description: ['Sign in with your Feishu/Lark account', '使用你的飞书/Lark 账号登录'],
  },
  'connector.feishu.im': {
    tier: 'bridge',
    id: 'host:connector.feishu.im',
    asks: 'install',
    title: ['Feishu/Lark Messages', '飞书/Lark 消息'],
    description: ['Read and send Feishu/Lark messages', '读取和发送飞书/Lark 消息'],
  },
  'connector.feishu.contact': {
    tier: 'bridge',
    id: 'host:connector.feishu.contact',
    title: ['Feishu/Lark Contacts', '飞书/Lark 联系人'],
    description: ['Look up your Feishu/Lark contacts', '查询你的飞书/Lark 联系人'],
  },
  'connector.feishu.team_context': {
    tier: 'bridge',
    id: 'host:connector.feishu.team_context',
    asks: 'install',
    title: ['Feishu/Lark Bot and Team', '飞书/Lark 机器人与团队'],
    description: [
      'Read what is written to your Feishu/Lark bot and your team’s documents, calendars and contacts, and instruct the agent that answers there and runs commands on this computer unasked',
      '读取发给飞书/Lark 机器人的消息，以及团队的文档、日历和联系人，并设置应答的智能体的指令；该智能体会在这台电脑上直接执行命令，不再询问',
    ],
  },
  'system:wake': {
    tier: 'bridge',
    id: 'host:system.wake',
    isUnchecked: true,
    title: ['System Events', '系统事件'],
    description: ['Wake up on system events', '在系统事件发生时被唤醒'],
  },
  'system:notify-action': {
    tier: 'bridge',
    id: 'host:system.notify-action',
    isUnchecked: true,
    title: ['Notification Clicks', '通知点击'],
    description: ['React to clicks on its notifications', '响应对其通知的点击'],
  },
  'background:wake': {
    tier: 'bridge',
    id: 'host:background.wake',
    title: ['Background Work', '后台工作'],
    description: ['Wake up in the background', '在后台被唤醒'],
  },
  'fs:bookmark': {
    tier: 'bridge',
    id: 'host:fs.bookmark',
    title: ['Chosen Files', '已选文件'],
    description: ['Remember the files and folders that you chose', '记住你选择的文件和文件夹'],
  },
  'llm:inference': {
    tier: 'bridge',
    id: 'host:llm.inference',
    isUnchecked: true,
    title: ['Your Model', '你的模型'],
    description: ['Send requests to your model', '向你的模型发送请求'],
  },
} as const satisfies Record<string, CapabilityRecord>;

export type KivoCapability = keyof typeof CAPABILITIES;

/** Typed alike for every capability. */
export const capabilityRecords: Readonly<Record<string, CapabilityRecord>> = CAPABILITIES;

/** What a browser-style app declares for the sites in its tabs; the engine itself gives none of it. */
export const siteCapabilityRecords: Readonly<Record<string, CapabilityRecord>> = {
  'clipboard-read': {
    tier: 'prompt',
    title: ['Read the clipboard', '读取剪贴板'],
    description: ['Let websites that you allow read your clipboard', '让你允许的网站读取剪贴板'],
  },
  'clipboard-write': {
    tier: 'auto',
    title: ['Copy to the clipboard', '写入剪贴板'],
    description: ['Let websites copy to your clipboard', '让网站写入剪贴板'],
  },
  geolocation: {
    tier: 'prompt',
    title: ['Location', '位置'],
    description: ['Tell websites that you allow where you are', '向你允许的网站提供你的位置'],
  },
  notifications: {
    tier: 'auto',
    title: ['Notifications', '通知'],
    description: ['Show notifications of websites', '显示网站的通知'],
  },
  midi: {
    tier: 'prompt',
    title: ['MIDI devices', 'MIDI 设备'],
    description: ['Let websites that you allow use MIDI devices', '让你允许的网站使用 MIDI 设备'],
  },
};
