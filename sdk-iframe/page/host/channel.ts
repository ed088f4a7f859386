// Messages to the shell component that frames the page.
import type {
  AuthoringPageMessage,
  SdkIframeMessage,
} from '../../../contracts/authoring/page-messages.ts';
import { EmbedChannel } from '../transcript/embed-security.ts';

type Answer = Extract<
  AuthoringPageMessage,
  { type: 'pick-directory-result' | 'prepare_prompt_result' | 'set_runtime_mode' }
>;

export const channel = new EmbedChannel(window.parent);

export const postToHost = (message: SdkIframeMessage) => channel.postToParent(message);

const waiting = new Map<string, (answer?: Answer) => void>();

/** Resolves to the answer that `answerRequest` files under `key`, or to undefined at the timeout. */
export function askHost<Type extends Answer['type']>(
  key: string,
  request: SdkIframeMessage,
  timeoutMs: number,
): Promise<Extract<Answer, { type: Type }> | undefined> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => answerRequest(key), timeoutMs);
    waiting.set(key, (answer) => {
      clearTimeout(timer);
      resolve(answer as Extract<Answer, { type: Type }> | undefined);
    });
    postToHost(request);
  });
}

export function answerRequest(key: string, answer?: Answer): void {
  waiting.get(key)?.(answer);
  waiting.delete(key);
}

/** Such as "pick-m5x2k1qa-4f9zq0". */
export const createId = (prefix: string) =>
  `${prefix}-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
