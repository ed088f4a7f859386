import './shell.css';

import { MessageCircle, Plus, Settings } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { Button, IconButton } from '../controls/Button.tsx';
import { Spinner } from '../controls/Spinner.tsx';
import { useShell } from './context.ts';

interface DesktopLayoutV3Props {
  renderMainPanel(): ReactNode;
  renderOverlays(): ReactNode;
}

/** A rail of tiles beside the main panel. */
export function DesktopLayoutV3({ renderMainPanel, renderOverlays }: DesktopLayoutV3Props) {
  return (
    <div data-shell-theme="midnight" className="flex h-full">
      <Rail />
      {renderMainPanel()}
      {renderOverlays()}
    </div>
  );
}

function Rail() {
  const shell = useShell();
  const { t, settingsOpen, selectedAppId } = shell;
  const activity = shell.typing ? 'working' : 'online';
  const status = shell.asking ? 'asking' : shell.connected ? activity : 'offline';
  return (
    <nav className="ui-rail">
      <div className="ui-rail-list">
        {shell.agents.map(({ id, name }) => (
          <Tile
            key={id}
            name={name}
            title={`${name} · ${t[status]}`}
            isSelected={!settingsOpen && id === shell.selectedAgentId}
            onClick={(event) => shell.selectAgent(id, event)}
          >
            <span className="ui-rail-symbol" data-status={status}>
              <MessageCircle />
            </span>
          </Tile>
        ))}
        {shell.pendingApps.map(({ appId, appName }) => (
          <Tile
            key={`pending ${appId}`}
            name={appName}
            title={appName}
            isSelected={appId === selectedAppId}
            onClick={(event) => shell.selectKivo(appId, event)}
          >
            <span className="ui-rail-symbol">
              <Spinner />
            </span>
          </Tile>
        ))}
        {shell.apps.map(({ id, name, description, icon }) => (
          <Tile
            key={id}
            data-app={id}
            name={name}
            title={description ? `${name}\n${description}` : name}
            isSelected={id === selectedAppId}
            onClick={(event) => shell.selectKivo(id, event)}
          >
            {icon}
          </Tile>
        ))}
      </div>
      <IconButton
        icon={Plus}
        label={t.createApp}
        disabled={!shell.createDraftApp}
        onClick={shell.createDraftApp}
      />
      <Button
        tone="quiet"
        size="sm"
        title={t.switchLanguage}
        onClick={() => shell.setLocale(shell.locale === 'en' ? 'zh' : 'en')}
      >
        {t.langLabel}
      </Button>
      <IconButton
        icon={Settings}
        label={t.settings}
        aria-current={settingsOpen ? 'page' : undefined}
        onClick={shell.openSettings}
      />
      <span className="text-xs text-muted">v{shell.appVersion}</span>
    </nav>
  );
}

interface TileProps {
  /** For an app's tile; its menu finds the app by it. */
  'data-app'?: string;
  name: string;
  title: string;
  isSelected: boolean;
  onClick(event: MouseEvent): void;
  children: ReactNode;
}

const Tile = ({ name, isSelected, children, ...rest }: TileProps) => (
  <Button
    tone="plain"
    className="ui-rail-tile"
    aria-current={isSelected ? 'page' : undefined}
    {...rest}
  >
    {children}
    <span className="max-w-full truncate">{name}</span>
  </Button>
);
