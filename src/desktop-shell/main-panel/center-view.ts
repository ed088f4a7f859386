// What the main panel shows.
import { useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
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
  const appId = useUIStore((state) => state.selectedKivoId);
  const app = useAppStore((state) => (appId ? state.getApp(appId) : undefined));
  const pending = useAppStore((state) => state.pendingApps.find(({ app_id }) => app_id === appId));
  const isBeingCreated = useCreations(({ appIds }) => appIds.includes(appId ?? ''));
  return useUIStore(useShallow((state) => chooseCenterView(state, app, pending, isBeingCreated)));
}

const coveringPages: CenterView['kind'][] = ['model-settings', 'settings', 'marketplace'];

/** The app that the user left for a page of the shell, until the next one is shown. */
export function useCoveredApp(view: CenterView): KivoAppEntry | undefined {
  const [last, setLast] = useState<{ appId: string | null; isCovered: boolean }>(noApp);
  const shownId = view.kind === 'app' ? appIdOf(view.app) : null;
  const hasLeft = !shownId && last.appId && !last.isCovered;
  if (shownId && (shownId !== last.appId || last.isCovered)) {
    setLast({ appId: shownId, isCovered: false });
  } else if (hasLeft) {
    setLast(coveringPages.includes(view.kind) ? { ...last, isCovered: true } : noApp);
  }
  const app = useAppStore((state) => (last.appId ? state.getApp(last.appId) : undefined));
  return !shownId && last.isCovered && app?.status === 'active' ? app : undefined;
}

const noApp = { appId: null, isCovered: false };
