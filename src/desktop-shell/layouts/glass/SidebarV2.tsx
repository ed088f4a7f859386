import { Button, Spinner } from '@kivostrell/ui';
import { Settings } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { resolveLocalizedString, toEngineLocale } from '../../../../contracts/locales.ts';
import { appIdOf, appNameOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useHasOpenQuestion } from '../../../store/open-question.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { AppIcon, iconOf } from '../../app-icon/AppIcon.tsx';
import { focusComposerAfterClick } from '../../chat/composer/focus.ts';
import { useLayoutT } from '../../layout-texts.ts';
import { useCenterView } from '../../main-panel/center-view.ts';
import { showChat } from '../../sessions/change-session.ts';
import { openApp } from '../../sidebar/app-actions.ts';

export function SidebarV2() {
  const t = useLayoutT();
  const shellT = useT();
  const { kind } = useCenterView();
  const isOnline = useKivoAgentBridge((state) => state.engineStatus === 'running');
  const status = useHasOpenQuestion() ? 'asking' : isOnline ? 'online' : 'offline';
  return (
    <nav className="glass-sidebar">
      <div className="glass-list">
        <div className="glass-indicator" />
        <p className="glass-label">{t('layouts.agents')}</p>
        <Entry
          name={t('layouts.brandName')}
          isActive={kind === 'chat'}
          onClick={(event) => {
            showChat();
            focusComposerAfterClick(event);
          }}
        >
          <span aria-hidden className="glass-monogram">
            K
          </span>
          <span className="glass-detail" data-status={status}>
            {t(`layouts.${status}`)}
          </span>
        </Entry>
        <p className="glass-label">{t('layouts.apps')}</p>
        <PendingEntries />
        <AppEntries />
      </div>
      <div className="flex flex-col gap-1.5 border-t border-line p-2">
        <Button disabled>{t('layouts.addApp')}</Button>
        <Button disabled>{t('layouts.createApp')}</Button>
        <Button
          tone="row"
          icon={Settings}
          aria-current={kind === 'settings' || kind === 'model-settings' ? 'page' : undefined}
          onClick={useUIStore.getState().openSettings}
        >
          {shellT('shell.settings')}
        </Button>
      </div>
    </nav>
  );
}

function PendingEntries() {
  const pendingApps = useAppStore((state) => state.pendingApps);
  return pendingApps
    .filter(({ status }) => status !== 'done' && status !== 'installed')
    .map(({ app_id, app_name, status }) => (
      <Entry key={app_id} name={app_name || app_id}>
        <Spinner />
        <span className="glass-detail">{status}...</span>
      </Entry>
    ));
}

function AppEntries() {
  const apps = useAppStore((state) => state.apps);
  const selectedId = useUIStore((state) => state.selectedAppId);
  const locale = useUIStore((state) => state.locale);
  return apps.map((app) => {
    const { description } = app.package.manifest;
    const appId = appIdOf(app);
    return (
      <Entry
        key={appId}
        appId={appId}
        name={appNameOf(app, locale)}
        isActive={appId === selectedId}
        onClick={({ detail, currentTarget }) => {
          openApp(appId);
          // After a mouse click, what the user types is for the app, which takes a free keyboard.
          if (detail > 0) currentTarget.blur();
        }}
      >
        <AppIcon {...iconOf(app)} />
        <span className="glass-detail">
          {resolveLocalizedString(description, toEngineLocale(locale))}
        </span>
      </Entry>
    );
  });
}

interface EntryProps {
  /** Gives the entry the app's menu. */
  appId?: string;
  name: string;
  isActive?: boolean;
  onClick?(event: MouseEvent<HTMLElement>): void;
  /** The tile and the second line. */
  children: ReactNode;
}

const Entry = ({ appId, name, isActive, onClick, children }: EntryProps) => (
  <Button
    tone="plain"
    className="glass-entry"
    data-app={appId}
    aria-current={isActive ? 'page' : undefined}
    disabled={!onClick}
    onClick={onClick}
  >
    <span className="glass-name">{name}</span>
    {children}
  </Button>
);
