// Frames the agent page, and does for it whatever needs the desktop.
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { toQuery } from '../../../contracts/preferences.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { usePreferences } from '../../store/ui/show-preferences.ts';
import { buildA2AMentionOptions } from '../a2a/mention-resolver.ts';
import { getAppAgentRuntime } from './app-agent-runtime.ts';
import {
  connectFrames,
  type HostMessage,
  type PageInit,
  type PageMessage,
  type PickedFolder,
  type UploadResult,
} from './frame-protocol.ts';

interface AppAgentWebSurfaceProps {
  app: KivoAppEntry;
  appName: string;
  takesFocus: boolean;
  onClose(): void;
}

export function AppAgentWebSurface({ app, appName, takesFocus, onClose }: AppAgentWebSurfaceProps) {
  const t = useT();
  const appId = appIdOf(app);
  // Set on load. If the frame's first, blank window is touched, the page inherits it and gets no
  // bridge script.
  const pageWindow = useRef<Window>(null);
  const init = usePageInit(app, appName);
  // The address stays as it is, and the draft with it: later changes travel in the init message.
  const [src] = useState(() => {
    const query = new URLSearchParams({ appId, ...toQuery(init) });
    return `app-agent.html?${query}`;
  });
  const [page] = useState(() =>
    connectFrames<HostMessage, PageMessage>(appId, () => pageWindow.current),
  );
  const focusPage = () => takesFocus && pageWindow.current?.focus();

  const handle = useEffectEvent(async (message: PageMessage) => {
    switch (message.type) {
      case 'ready':
        return page.post({ type: 'init', ...init });
      case 'close':
        return onClose();
      case 'send-a2a': {
        const { text } = message;
        if (await getAppAgentRuntime(appId).send(text)) return;
        return page.post({ type: 'restore-draft', text });
      }
      case 'upload-file': {
        const { requestId, fileName, base64 } = message;
        const result = await uploadFile(fileName, base64);
        return page.post({ type: 'upload-file-result', requestId, result });
      }
      case 'pick-directory': {
        const { requestId } = message;
        return page.post({ type: 'pick-directory-result', requestId, result: await pickFolder() });
      }
    }
  });
  useEffect(() => page.listen((message) => void handle(message)), [page]);
  useEffect(() => page.post({ type: 'init', ...init }), [page, init]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the user opens the panel
  useEffect(() => void focusPage(), [takesFocus]);

  return (
    <iframe
      src={src}
      title={t('appAgent.title', { name: appName })}
      allow="clipboard-write"
      data-a2a-app-agent-web-surface=""
      className="min-h-0 w-full flex-1"
      onLoad={({ currentTarget }) => {
        pageWindow.current = currentTarget.contentWindow;
        page.post({ type: 'init', ...init });
        focusPage();
      }}
    />
  );
}

function usePageInit(app: KivoAppEntry, appName: string): PageInit {
  const { manifest } = app.package;
  const apps = useAppStore((state) => state.apps);
  const preferences = usePreferences();
  const session = useStore(
    getAppAgentRuntime(manifest.id).state,
    useShallow(({ sessionId, history }) => ({ sessionId, externalMessages: history })),
  );
  return useMemo(() => {
    const mentionOptions = buildA2AMentionOptions(apps, toEngineLocale(preferences.locale));
    return { appName, manifest, mentionOptions, ...preferences, ...session };
  }, [apps, appName, manifest, preferences, session]);
}

async function uploadFile(fileName: string, base64: string): Promise<UploadResult> {
  try {
    const result = await desktopAPI()?.kivoagentUploadFile?.(fileName, base64);
    return result ?? { ok: false, error: 'upload unavailable' };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

async function pickFolder(): Promise<PickedFolder> {
  const picked = await desktopAPI()
    ?.dialogPick?.([], true)
    .catch(() => undefined);
  if (!picked || !('dirPath' in picked)) return null;
  return { path: picked.dirPath, name: picked.name || picked.dirPath };
}
