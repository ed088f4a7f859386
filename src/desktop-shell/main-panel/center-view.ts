// What the main panel shows.
import { useShallow } from 'zustand/react/shallow';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import type { PendingApp } from '../../store/apps/pending-slice.ts';
import { useCreations } from '../../store/authoring/creations.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { type UIState, useUIStore } from '../../store/ui/ui-store.ts';

export type CenterView =
  | { kind: 'model-settings' | 'settings' | 'marketplace' | 'chat' | 'loading' }
  | { kind: 'app' | 'draft' | 'corrupted'; app: KivoAppEntry }
  | { kind: 'pending'; pending: PendingApp }
  | { kind: 'agent'; agentId: string };

type Navigation = Pick<
  UIState,
  'kivoAgentSettingsOpen' | 'settingsOpen' | 'marketplaceOpen' | 'selectedAgentId'
>;

/** `app` and `pending` are the records of the selected app. */
export function chooseCenterView(
  navigation: Navigation,
  app?: KivoAppEntry,
  pending?: PendingApp,
  isBeingCreated = false,
): CenterView {
  if (navigation.kivoAgentSettingsOpen) return { kind: 'model-settings' };
  if (navigation.settingsOpen) return { kind: 'settings' };
  if (navigation.marketplaceOpen) return { kind: 'marketplace' };
  if (app && (app.status === 'draft' || isBeingCreated)) return { kind: 'draft', app };
  if (app?.status === 'active' && app.package.html) return { kind: 'app', app };
  if (pending) return { kind: 'pending', pending };
  if (app) return app.status === 'corrupted' ? { kind: 'corrupted', app } : { kind: 'loading' };
  const agentId = navigation.selectedAgentId ?? MAIN_CHAT_BUCKET;
  return agentId === MAIN_CHAT_BUCKET ? { kind: 'chat' } : { kind: 'agent', agentId };
}

export function useCenterView(): CenterView {
  const appId = useUIStore((state) => state.selectedAppId);
  const app = useAppStore((state) => (appId ? state.getApp(appId) : undefined));
  const pending = useAppStore((state) => state.pendingApps.find(({ app_id }) => app_id === appId));
  const isBeingCreated = useCreations(({ appIds }) => appIds.includes(appId ?? ''));
  return useUIStore(useShallow((state) => chooseCenterView(state, app, pending, isBeingCreated)));
}
