// The main chat as a page of its own, which `MainChatIframe` frames.
// Must be the first import: it declares the order of the CSS layers.
import '../styles.css';

import { keepUndoInField } from '@kivostrell/ui';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { installConsoleCapture } from '../console-capture.ts';
import { desktopAPI } from '../desktop-api.ts';
import { ChatView } from '../desktop-shell/chat/ChatView.tsx';
import { isInsideIframeWindow, postToHost } from '../desktop-shell/chat/frame/frame-protocol.ts';
import { joinHost } from '../desktop-shell/chat/frame/shared-state.ts';
import { startMainChat } from '../desktop-shell/chat/start-main-chat.ts';
import { ErrorBoundary } from '../desktop-shell/ErrorBoundary.tsx';
import { followQuestions } from '../desktop-shell/follow-questions.ts';
import { logRuntimeError } from '../log-client.ts';
import { useCatalogStore } from '../model-config/catalog-store.ts';
import { startAppRegistry } from '../store/apps/install-notices.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { showPreferences } from '../store/ui/show-preferences.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

const BRIDGE_TESTS = 21;
const BRIDGE_TEST_INTERVAL_MS = 50;
const query = new URLSearchParams(location.search);

void installConsoleCapture();
addEventListener('error', ({ error, message }) => {
  console.error('[chat-iframe] uncaught:', error ?? message);
  reportIframeError('js_error', error?.message ?? message ?? '');
});
addEventListener('unhandledrejection', ({ reason }) => {
  console.error('[chat-iframe] unhandled rejection:', reason);
  reportIframeError('promise_rejection', messageOf(reason ?? ''));
});
addEventListener('message', ({ origin, data }) => {
  if (origin === location.origin && data?.type === 'kivostrell:theme-mode') {
    setThemeMode(data.themeMode);
  }
});
keepUndoInField();
void start();

async function start(): Promise<void> {
  const hasKivoAgentIpc = await waitForKivoAgentIpc();
  if (isInsideIframeWindow()) {
    const appId = query.get('appId') || MAIN_CHAT_APP_ID;
    postToHost({ type: 'kivostrell:chat-iframe-ready', appId, hasKivoAgentIpc });
    // In any other frame than the host's, this page would be a second writer of the chats.
    if (!hasKivoAgentIpc || !joinHost()) return;
  } else {
    globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = true;
    startAppRegistry();
  }
  boot();
  const root = document.getElementById('chat-root');
  if (!root) return;
  createRoot(root).render(
    <StrictMode>
      <ErrorBoundary label="ChatIframe">
        <ChatView agentId={MAIN_CHAT_BUCKET} />
      </ErrorBoundary>
    </StrictMode>,
  );
}

function boot(): void {
  setThemeMode(query.get('theme'));
  showPreferences('kivo-chat-iframe-theme-vars');
  void useCatalogStore.getState().init();
  // After an earlier frame, the host's copy of the chats is complete and newer than the stored one.
  const { hydrated, messagesByAgent } = useChatStore.getState();
  if (hydrated) useChatStore.setState({ hydrated: false, messagesByAgent: {} });
  startMainChat();
  followQuestions();
  if (hydrated) useChatStore.setState({ messagesByAgent });
}

async function waitForKivoAgentIpc(): Promise<boolean> {
  for (let test = 0; test < BRIDGE_TESTS; test++) {
    if (desktopAPI()?.kivoagentStart && desktopAPI()?.kivoagentRun) return true;
    await new Promise((resolve) => setTimeout(resolve, BRIDGE_TEST_INTERVAL_MS));
  }
  return false;
}

function setThemeMode(mode: unknown): void {
  if (mode === 'dark' || mode === 'light') useUIStore.getState().setTheme(mode);
}

function reportIframeError(kind: 'js_error' | 'promise_rejection', text: string): void {
  logRuntimeError(MAIN_CHAT_APP_ID, {
    kind,
    message: text.slice(0, 200),
    url: `kivostrell://main-chat-iframe/${kind}`,
    category: 'desktop_runtime',
    severity: 'error',
  });
}
