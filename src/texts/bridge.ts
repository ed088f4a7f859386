import { pair } from './pair.ts';

export const bridgeTexts = pair({
  en: {
    bridgeConnected: 'Connected to the desktop',
    bridgeConnecting: 'Connecting to the desktop …',
    bridgeFailed: 'The desktop does not answer',
    bridgeMissing: 'Opened outside the desktop',
  },
  zh: {
    bridgeConnected: '已连接到桌面程序',
    bridgeConnecting: '正在连接桌面程序…',
    bridgeFailed: '桌面程序没有响应',
    bridgeMissing: '在桌面程序之外打开',
  },
});
