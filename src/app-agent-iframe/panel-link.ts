// The page's link to the panel that frames it. The stores here are this page's own instances.
import { create } from 'zustand';
import { resolveTheme } from '../../contracts/theme/shell/index.ts';
import {
  connectFrames,
  type HostMessage,
  type PageInit,
  type PageMessage,
  type PickedFolder,
  type UploadResult,
} from '../desktop-shell/app-agent/frame-protocol.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

const uploadTimeoutMs = 60_000;
const pickTimeoutMs = 120_000;

const query = new URLSearchParams(location.search);
const panel = connectFrames<PageMessage, HostMessage>(query.get('appId') ?? '', () => parent);
const openRequests = new Map<string, (result: unknown) => void>();

export const usePageInit = create<{ init?: PageInit }>(() => ({}));
export const postToPanel = panel.post;

export function connectToPanel(): void {
  setAppearance({
    locale: query.get('locale') === 'zh' ? 'zh' : 'en',
    themeMode: query.get('theme') === 'light' ? 'light' : 'dark',
    shellTheme: useUIStore.getState().shellTheme,
  });
  panel.listen((message) => {
    if (message.type === 'init') {
      setAppearance(message);
      usePageInit.setState({ init: message });
    } else if (message.type === 'restore-draft') {
      const { inputText, setInputText } = useChatStore.getState();
      setInputText([message.text, inputText].filter(Boolean).join('\n'));
    } else {
      openRequests.get(message.requestId)?.(message.result);
    }
  });
  panel.post({ type: 'ready' });
}

export const uploadFile = (fileName: string, base64: string) =>
  ask<UploadResult>(
    { type: 'upload-file', requestId: crypto.randomUUID(), fileName, base64 },
    uploadTimeoutMs,
    { ok: false, error: 'upload timeout' },
  );

export const pickFolder = () =>
  ask<PickedFolder>(
    { type: 'pick-directory', requestId: crypto.randomUUID() },
    pickTimeoutMs,
    null,
  );

function ask<Result>(
  message: Extract<PageMessage, { requestId: string }>,
  timeoutMs: number,
  lateResult: Result,
): Promise<Result> {
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const timer = setTimeout(resolve, timeoutMs, lateResult);
  openRequests.set(message.requestId, resolve);
  panel.post(message);
  return (promise as Promise<Result>).finally(() => {
    clearTimeout(timer);
    openRequests.delete(message.requestId);
  });
}

/** Not through the store's actions, which would write the shell's preferences. */
function setAppearance(init: Pick<PageInit, 'locale' | 'themeMode' | 'shellTheme'>): void {
  const { locale, themeMode, shellTheme } = init;
  useUIStore.setState({
    locale,
    themeMode,
    shellTheme,
    theme: resolveTheme(shellTheme, themeMode),
  });
  document.documentElement.lang = locale === 'zh' ? 'zh-CN' : 'en';
}
