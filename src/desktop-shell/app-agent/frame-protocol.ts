// The messages between the agent panel and the page in its frame, which has no `desktopAPI`.
import type { ChatMessage } from '@kivostrell/agent-sdk/client';
import type { Calls } from '../../../contracts/ipc/index.ts';
import type { Preferences } from '../../../contracts/preferences.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import type { A2AMentionOption } from '../a2a/mention-resolver.ts';

export interface PageInit extends Preferences {
  appName: string;
  /** Null until the panel has opened the session. */
  sessionId: string | null;
  manifest: KivoAppManifest;
  mentionOptions: A2AMentionOption[];
  /** The exchanges with other agents. */
  externalMessages: readonly ChatMessage[];
}

export type UploadResult = ReturnType<Calls['kivoagent:upload-file']>;
export type PickedFolder = { path: string; name: string } | null;

export type PageMessage =
  | { type: 'ready' | 'close' }
  | { type: 'send-a2a'; text: string }
  | { type: 'upload-file'; requestId: string; fileName: string; base64: string }
  | { type: 'pick-directory'; requestId: string };

export type HostMessage =
  | ({ type: 'init' } & PageInit)
  /** Hands back a text that could not be routed. */
  | { type: 'restore-draft'; text: string }
  | { type: 'upload-file-result'; requestId: string; result: UploadResult }
  | { type: 'pick-directory-result'; requestId: string; result: PickedFolder };

const prefix = 'kivostrell:app-agent:';

/** One side's end of the protocol. Both documents have the shell's origin. */
export function connectFrames<Out extends { type: string }, In extends { type: string }>(
  appId: string,
  findPeer: () => Window | null | undefined,
) {
  return {
    post(message: Out): void {
      findPeer()?.postMessage({ ...message, type: prefix + message.type, appId }, origin);
    },
    /** Returns a function that stops listening. */
    listen(listener: (message: In) => void): () => void {
      const receive = (event: MessageEvent) => {
        if (event.source !== findPeer() || event.origin !== origin) return;
        const type = String(event.data?.type);
        if (!type.startsWith(prefix) || event.data.appId !== appId) return;
        listener({ ...event.data, type: type.slice(prefix.length) });
      };
      addEventListener('message', receive);
      return () => removeEventListener('message', receive);
    },
  };
}
