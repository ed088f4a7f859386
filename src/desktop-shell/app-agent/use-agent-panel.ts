import { useEffect, useRef, useState } from 'react';
import { readAgentSettings } from '../../../contracts/manifest/app-agent.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import { APP_AGENT_CHAT_PERMISSION } from '../app-permissions/permission-rules.ts';
import { usePermissions } from '../app-permissions/use-permissions.ts';

/** `shown` is open by default and `opened` by the user; `unopened` has not been mounted yet. */
type AgentPanelState = 'shown' | 'opened' | 'unopened' | 'collapsed';

/** In a narrower window, the editor and this panel together leave the app no room. */
const minWidthForBothPx = 1200;

/** Undefined for an app that has no agent, or whose agent chat the user has switched off. */
export function useAgentPanel(manifest: KivoAppManifest, isEditorShown: boolean) {
  const { rows } = usePermissions(manifest);
  const [choice, setChoice] = useState<AgentPanelState>();
  const button = useRef<HTMLButtonElement>(null);
  useEffect(
    () =>
      desktopAPI()?.appBridge?.onPageScriptEvent?.(({ appId, type }) => {
        if (appId === manifest.id && type === 'qv:app-agent-fab-click') setChoice('opened');
      }),
    [manifest.id],
  );
  useEffect(() => {
    if (isEditorShown && innerWidth < minWidthForBothPx) {
      setChoice((now) => (now && now !== 'unopened' ? 'collapsed' : 'unopened'));
    }
  }, [isEditorShown]);
  if (!rows?.some((row) => row.capability === APP_AGENT_CHAT_PERMISSION && row.isGranted)) {
    return undefined;
  }
  const state = choice ?? (readAgentSettings(manifest).isCollapsedByDefault ? 'unopened' : 'shown');
  const isOpen = state === 'shown' || state === 'opened';
  const toggle = () => {
    setChoice(isOpen ? 'collapsed' : 'opened');
    // The focus may be in the panel, which is about to be hidden.
    if (isOpen) button.current?.focus();
  };
  return { state, isOpen, toggle, button };
}
