// Relays the bridge traffic of a framed app page. The main process answers it, as it does for views.
import {
  FRAME_HELLO,
  type FrameMessage,
  type HostMessage,
} from '../../../contracts/app-bridge/frame-messages.ts';
import type { AppFrameAppearance } from '../../../contracts/ipc/app-frame.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isRecord } from '../../../contracts/records.ts';
import { desktopAPI } from '../../desktop-api.ts';

interface DocumentLink {
  push(channel: string, payload: unknown): void;
  isOpen(): boolean;
  close(): void;
}

export interface FrameLink extends Pick<DocumentLink, 'push' | 'close'> {
  /** For as long as the user can't see the app: its media pause, and it misses socket messages. */
  setSuspended(isSuspended: boolean): void;
  /** What the user has typed into the page stays. */
  loadNewVersion(): void;
}

const GOODBYE_MS = 2_000;

/** Serves each document that the frame loads from the app's origin, and no other. */
export function linkFrame(
  frame: HTMLIFrameElement,
  appId: string,
  getAppearance: () => AppFrameAppearance,
  onCrashed: () => void,
): FrameLink {
  const { origin } = new URL(frame.src);
  let current: DocumentLink | undefined;
  let isSuspended = false;
  const onHello = (event: MessageEvent) => {
    const [port] = event.ports;
    if (event.source !== frame.contentWindow || event.origin !== origin) return;
    if (event.data?.type !== FRAME_HELLO || !port) return;
    current?.close();
    current = linkDocument(port, appId, {
      getAppearance,
      mayTakeKeyboard: () => [frame, document.body].includes(document.activeElement as HTMLElement),
      isSuspended: () => isSuspended,
      onCrashed,
    });
  };
  addEventListener('message', onHello);
  return {
    push: (channel, payload) => current?.push(channel, payload),
    setSuspended(next) {
      if (next === isSuspended) return;
      isSuspended = next;
      current?.push('kivo:visibility', { visible: !next });
    },
    loadNewVersion() {
      if (current?.isOpen()) current.push('kivo:reload', true);
      // A page that is still loading may be the former one.
      else frame.src = String(frame.src);
    },
    close() {
      removeEventListener('message', onHello);
      // As it goes, the page still reports what the user has typed. A hung one doesn't.
      setTimeout(() => current?.close(), GOODBYE_MS);
    },
  };
}

interface FrameHost {
  getAppearance(): AppFrameAppearance;
  /** The user is nowhere else in the shell. */
  mayTakeKeyboard(): boolean;
  isSuspended(): boolean;
  onCrashed(): void;
}

function linkDocument(port: MessagePort, appId: string, host: FrameHost): DocumentLink {
  const api = desktopAPI()?.appFrame;
  const documentId = crypto.randomUUID();
  const post = (message: HostMessage) => port.postMessage(message);
  const push = (channel: string, payload: unknown) => post({ type: 'kivo:push', channel, payload });
  const stopPushes = api?.onPush?.((message) => {
    const { channel, payload } = message;
    const isSocketMessage = isRecord(payload) && payload.event === 'ws:message';
    if (message.documentId !== documentId || (isSocketMessage && host.isSuspended())) return;
    if (channel === 'kivo:crashed') host.onCrashed();
    else push(channel, payload);
  });
  api?.attach?.(documentId, appId);

  port.onmessage = async ({ data }: MessageEvent<FrameMessage | undefined>) => {
    switch (data?.type) {
      case 'kivo:call': {
        const reply = { type: 'kivo:reply', id: data.id } as const;
        try {
          post({ ...reply, result: await api?.call?.(documentId, data.channel, data.args) });
        } catch (error) {
          post({ ...reply, error: messageOf(error) });
        }
        return;
      }
      case 'kivo:send':
        // A one-way message has no reply to fail in, so a malformed one is dropped here.
        if (typeof data.channel !== 'string' || !Array.isArray(data.args)) return;
        return api?.send?.(documentId, data.channel, data.args);
      case 'kivo:ready':
        return api?.ready?.(documentId, host.getAppearance(), host.mayTakeKeyboard());
      case 'kivo:open-link':
        return api?.openLink?.(documentId, String(data.url));
      case 'kivo:gone':
        return close();
    }
  };

  let isOpen = true;
  function close(): void {
    isOpen = false;
    port.close();
    stopPushes?.();
    api?.detach?.(documentId);
  }
  return { push, isOpen: () => isOpen, close };
}
