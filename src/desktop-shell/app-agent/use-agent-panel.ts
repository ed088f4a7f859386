import { useEffect, useRef, useState } from 'react';
import { readAgentSettings } from '../../../contracts/manifest/app-agent.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import { APP_AGENT_CHAT_PERMISSION } from '../app-permissions/permission-rules.ts';
import { usePermissions } from '../app-permissions/use-permissions.ts';

/** `opened` and `collapsed` are the user's doing; the other two are the manifest's default. */
export type AgentPanelState = 'shown' | 'opened' | 'unopened' | 'collapsed';

/** Undefined for an app that has no agent, or whose agent chat the user has switched off. */
export function useAgentPanel(manifest: KivoAppManifest) {
  const { rows } = usePermissions(manifest);
  const [choice, setChoice] = useState<AgentPanelState>();
  const button = useRef<HTMLButtonElement>(null);
  useEffect(
    () =>
      desktopAPI()?.appBridge?.onElementSelected?.(({ appId, type }) => {
        if (appId === manifest.id && type === 'qv:app-agent-fab-click') setChoice('opened');
      }),
    [manifest.id],
  );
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
