import { createContext, type MouseEvent, type ReactNode, use } from 'react';

export interface ShellAppEntry {
  id: string;
  name: string;
  description?: string | undefined;
  icon: ReactNode;
}

type ShellText =
  | 'online'
  | 'offline'
  | 'working'
  | 'asking'
  | 'langLabel'
  | 'switchLanguage'
  | 'createApp'
  | 'settings';

/** Everything that the shell shows and does. It knows nothing of the program's stores. */
export interface ShellContextValue {
  locale: 'en' | 'zh';
  t: Record<ShellText, string>;
  selectedAppId: string | null;
  selectedAgentId: string | null;
  settingsOpen: boolean;
  agents: readonly { id: string; name: string }[];
  apps: readonly ShellAppEntry[];
  pendingApps: readonly { appId: string; appName: string }[];
  typing: boolean;
  /** A question waits for the user's answer. */
  asking: boolean;
  connected: boolean;
  appVersion: string;
  selectKivo(appId: string, event: MouseEvent): void;
  selectAgent(agentId: string, event: MouseEvent): void;
  setLocale(locale: 'en' | 'zh'): void;
  openSettings(): void;
  /** Undefined while no app can be created. */
  createDraftApp: (() => void) | undefined;
}

export const ShellProvider = createContext<ShellContextValue | undefined>(undefined);

export function useShell(): ShellContextValue {
  const value = use(ShellProvider);
  if (!value) throw new Error('NO_SHELL_PROVIDER: the shell needs a ShellProvider above it');
  return value;
}
