import type { SupportedLocale } from '../locales.ts';
import { ownValue } from '../records.ts';

interface CapabilityCatalogEntry {
  title: Record<SupportedLocale, string>;
  description: Record<SupportedLocale, string>;
  icon: string;
}

/** Titles, descriptions and icons of the capabilities that users are asked to approve. */
export const CAPABILITY_CATALOG: Readonly<Record<string, CapabilityCatalogEntry>> = {
  clipboard: {
    title: { en: 'Clipboard Access', 'zh-CN': '剪贴板访问' },
    description: { en: 'Read and write your clipboard content', 'zh-CN': '读取和写入剪贴板内容' },
    icon: 'clipboard',
  },
  microphone: {
    title: { en: 'Microphone Access', 'zh-CN': '麦克风访问' },
    description: { en: 'Record audio from your microphone', 'zh-CN': '通过麦克风录制音频' },
    icon: 'microphone',
  },
  camera: {
    title: { en: 'Camera Access', 'zh-CN': '摄像头访问' },
    description: {
      en: 'Access your camera for photo or video capture',
      'zh-CN': '使用摄像头拍照或录像',
    },
    icon: 'camera',
  },
  location: {
    title: { en: 'Location Access', 'zh-CN': '位置访问' },
    description: { en: 'Determine your approximate location', 'zh-CN': '获取你的大致位置信息' },
    icon: 'location',
  },
  media_capture: {
    title: { en: 'Screen Capture', 'zh-CN': '屏幕录制' },
    description: {
      en: 'Capture your screen or application windows',
      'zh-CN': '录制屏幕或应用窗口',
    },
    icon: 'screen',
  },
  filesystem: {
    title: { en: 'File System Access', 'zh-CN': '文件系统访问' },
    description: {
      en: 'Open and save files on your computer',
      'zh-CN': '在你的电脑上打开和保存文件',
    },
    icon: 'folder',
  },
  local_network: {
    title: { en: 'Local Network', 'zh-CN': '本地网络' },
    description: {
      en: 'Connect to services running on this computer',
      'zh-CN': '连接到本机运行的服务',
    },
    icon: 'localhost',
  },
  lan_network: {
    title: { en: 'LAN Network', 'zh-CN': '局域网访问' },
    description: {
      en: 'Connect to devices on your local network (10.x, 172.16–31.x, 192.168.x). Public internet and cloud metadata endpoints are always blocked.',
      'zh-CN': '连接到局域网设备（10.x、172.16-31.x、192.168.x）。公网及云元数据端点始终被屏蔽。',
    },
    icon: 'network',
  },
  lan_listen: {
    title: { en: 'LAN Server', 'zh-CN': '局域网服务端' },
    description: {
      en: 'Accept incoming connections from other devices on your local network. Only accessible within your LAN — not exposed to the internet.',
      'zh-CN': '接受局域网内其他设备的连接请求，仅在局域网内可访问，不暴露至公网。',
    },
    icon: 'network-server',
  },
  background_task: {
    title: { en: 'Background Tasks', 'zh-CN': '后台任务' },
    description: {
      en: 'Run scheduled tasks when the app is not in foreground',
      'zh-CN': '在应用不在前台时运行定时任务',
    },
    icon: 'clock',
  },
  auth: {
    title: { en: 'Authentication', 'zh-CN': '身份认证' },
    description: {
      en: 'Sign in to external services on your behalf',
      'zh-CN': '代表你登录外部服务',
    },
    icon: 'key',
  },
  kivoagent_invoke: {
    title: { en: 'AI Inference', 'zh-CN': 'AI 推理' },
    description: {
      en: 'Send requests to KivoAgent AI for inference',
      'zh-CN': '向 KivoAgent AI 发送推理请求',
    },
    icon: 'sparkles',
  },
  kivoagent_event: {
    title: { en: 'AI Event Push', 'zh-CN': 'AI 事件推送' },
    description: {
      en: 'Push events to KivoAgent for background processing',
      'zh-CN': '向 KivoAgent 推送事件进行后台处理',
    },
    icon: 'bolt',
  },
  agent_push: {
    title: { en: 'AI Async Callback', 'zh-CN': 'AI 异步回调' },
    description: {
      en: 'Allow this app to receive asynchronous results from its KivoAgent agent. Scheduled AI tasks (e.g. periodic reminders, overdue scans) will deliver results back to the app even when the app is not in the foreground.',
      'zh-CN':
        '允许本应用接收来自它的 KivoAgent 代理的异步结果。已预约的 AI 任务（例如周期提醒、逾期扫描）即便应用在后台也会把结果回传给它。',
    },
    icon: 'bell',
  },
  domain_seed: {
    title: { en: 'Domain Knowledge', 'zh-CN': '领域知识注入' },
    description: {
      en: 'Let this app teach KivoAgent its domain vocabulary (concept names, workflows, glossary) so AI chat understands app-specific questions without the app repeating itself each turn. Scoped to this app and the current user only.',
      'zh-CN':
        '允许本应用向 KivoAgent 注入领域术语（概念、工作流、词汇表），使 AI 在回答本应用相关问题时无需每次重复讲解。仅限本应用 + 当前用户。',
    },
    icon: 'book-open',
  },
  'connector.feishu.team_context': {
    title: { en: 'Feishu/Lark Bot Instructions', 'zh-CN': '飞书/Lark 机器人指令' },
    description: {
      en: 'Set the instructions of the agent that answers your Feishu/Lark bot. That agent runs commands on this computer without asking.',
      'zh-CN':
        '设置应答飞书/Lark 机器人的 Agent 所遵循的指令。该 Agent 会在这台电脑上直接执行命令，不再询问。',
    },
    icon: 'sparkles',
  },
};

export function getCapabilityCatalogEntry(capability: string): CapabilityCatalogEntry | undefined {
  return ownValue(CAPABILITY_CATALOG, capability);
}
