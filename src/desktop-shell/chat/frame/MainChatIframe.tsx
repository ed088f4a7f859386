import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { MAIN_CHAT_APP_ID } from '../../../../contracts/engine/vocabulary.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { takeHandoff } from '../main-chat-create-handoff.ts';
import { startMainChat } from '../start-main-chat.ts';
import type { ChatPageMessage } from './frame-protocol.ts';
import { acceptChatPages } from './shared-state.ts';

/** Frames the chat page. Hide it rather than move it: a frame that moves loads again. */
export default function MainChatIframe({ onIpcUnavailable }: { onIpcUnavailable(): void }) {
  const frame = useRef<HTMLIFrameElement>(null);
  const themeMode = useUIStore((state) => state.themeMode);
  const [address] = useState(`chat.html?appId=${MAIN_CHAT_APP_ID}&theme=${themeMode}`);
  // A frame's first page reuses the initial window, and gets no bridge if a script has touched that.
  // So an empty page comes first.
  const [isBlank, setBlank] = useState(true);
  const [isReady, setReady] = useState(false);
  const onMessage = useEffectEvent((event: MessageEvent<ChatPageMessage | undefined>) => {
    const { source, origin, data } = event;
    if (source !== frame.current?.contentWindow || origin !== location.origin) return;
    switch (data?.type) {
      case 'kivostrell:chat-iframe-ready':
        if (data.appId !== MAIN_CHAT_APP_ID) return;
        if (data.hasKivoAgentIpc !== false) return setReady(true);
        globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = true;
        startMainChat();
        return onIpcUnavailable();
      case 'kivostrell:chat-navigate':
        return navigate(data.action, data.target);
      case 'kivostrell:main-chat-create-app':
      case 'kivostrell:main-chat-authoring-followup':
        return takeHandoff(data);
    }
  });
  useLayoutEffect(() => {
    const stopAccepting = frame.current && acceptChatPages(frame.current);
    addEventListener('message', onMessage);
    return () => {
      stopAccepting?.();
      removeEventListener('message', onMessage);
    };
  }, []);
  useEffect(() => {
    const message = { type: 'kivostrell:theme-mode', themeMode };
    if (isReady) frame.current?.contentWindow?.postMessage(message, location.origin);
  }, [isReady, themeMode]);
  return (
    <iframe
      ref={frame}
      data-main-chat
      src={address}
      srcDoc={isBlank ? '' : undefined}
      onLoad={() => setBlank(false)}
      title="KivoStrell Chat"
      className="min-h-0 w-full flex-1"
    />
  );
}

function navigate(action: string, target: string | null): void {
  const ui = useUIStore.getState();
  if (action === 'openKivoAgentSettings') ui.openKivoAgentSettings();
  if (action === 'selectKivo' || action === 'setEditingAppId') ui[action](target);
  if (action === 'openImConfig' && (target === 'feishu' || target === 'wechat')) ui[action](target);
}
