import { pair } from './pair.ts';

export const welcomeTexts = pair({
  en: {
    welcomeTagline: 'Build small apps by talking to an agent.',
    bridgeConnected: 'Connected to the desktop',
    bridgeConnecting: 'Connecting to the desktop …',
    bridgeFailed: 'The desktop does not answer',
    bridgeMissing: 'Opened outside the desktop',
    useDarkTheme: 'Use the dark theme',
    useLightTheme: 'Use the light theme',
  },
  zh: {
    welcomeTagline: '与智能体对话，构建小应用。',
    bridgeConnected: '已连接到桌面程序',
    bridgeConnecting: '正在连接桌面程序…',
    bridgeFailed: '桌面程序没有响应',
    bridgeMissing: '在桌面程序之外打开',
    useDarkTheme: '使用深色主题',
    useLightTheme: '使用浅色主题',
  },
});
