// The one place where the stores meet the UI kit's shell.
import { type ShellContextValue, ShellProvider } from '@kivostrell/ui/shell/index';
import type { ReactNode } from 'react';
import { resolveLocalizedString, toEngineLocale } from '../../../../contracts/locales.ts';
import { useBridgeFor } from '../../../bridge/use-bridge.ts';
import { useAgentStore } from '../../../store/agent-store.ts';
import { appIdOf, appNameOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useHasOpenQuestion } from '../../../store/open-question.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { AppIcon, iconOf } from '../../app-icon/AppIcon.tsx';
import { focusComposerAfterClick } from '../../chat/composer/focus.ts';
import { useLayoutT } from '../../layout-texts.ts';
import { showChat } from '../../sessions/change-session.ts';
import { openClickedApp, startNewApp } from '../../sidebar/app-actions.ts';
import { useIsTaskLocked } from '../../sidebar/create-lock.ts';

export function DesktopShellProvider({ children }: { children: ReactNode }) {
  const t = useT();
  const layoutT = useLayoutT();
  const ui = useUIStore();
  const apps = useAppStore((state) => state.apps);
  const pendingApps = useAppStore((state) => state.pendingApps);
  const agents = useAgentStore((state) => state.agents);
  const { typing, connected } = useBridgeFor();
  const isLocked = useIsTaskLocked();
  const { locale, selectedAppId, selectedAgentId, setLocale, openSettings } = ui;
  const value: ShellContextValue = {
    locale,
    selectedAppId,
    selectedAgentId,
    settingsOpen: ui.settingsOpen || ui.kivoAgentSettingsOpen,
    agents,
    apps: apps.map((app) => ({
      id: appIdOf(app),
      name: appNameOf(app, locale),
      description: resolveLocalizedString(app.package.manifest.description, toEngineLocale(locale)),
      icon: <AppIcon {...iconOf(app)} size={36} />,
    })),
    pendingApps: pendingApps
      .filter(({ status }) => status !== 'done' && status !== 'installed')
      .map(({ app_id, app_name }) => ({ appId: app_id, appName: app_name || app_id })),
    typing,
    asking: useHasOpenQuestion(),
    connected,
    appVersion: __APP_VERSION__,
    t: {
      online: layoutT('layouts.online'),
      offline: layoutT('layouts.offline'),
      working: layoutT('layouts.working'),
      asking: layoutT('layouts.asking'),
      langLabel: layoutT('layouts.langLabel'),
      switchLanguage: layoutT('layouts.switchLanguage'),
      createApp: t(isLocked ? 'sidebar.createLocked' : 'sidebar.createApp'),
      settings: t('shell.settings'),
    },
    selectKivo: openClickedApp,
    selectAgent(agentId, event) {
      showChat(agentId);
      focusComposerAfterClick(event);
    },
    setLocale,
    openSettings,
    createDraftApp: isLocked ? undefined : startNewApp,
  };
  return <ShellProvider value={value}>{children}</ShellProvider>;
}
