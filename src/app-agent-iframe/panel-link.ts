// The page's link to the panel that frames it. The stores here are this page's own instances.
import { create } from 'zustand';
import { readQuery } from '../../contracts/preferences.ts';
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
  const { followPreferences } = useUIStore.getState();
  followPreferences(readQuery(location.search));
  panel.listen((message) => {
    if (message.type === 'init') {
      followPreferences(message);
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
