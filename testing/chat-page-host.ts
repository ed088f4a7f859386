// A minimal host for the authoring chat page, placed over the shell: only the shell may frame it.
// It stores snapshots and the resume point as the real host does, and records every message.
import type { Frame, Page } from 'playwright-core';
import { onTestFinished, vi } from 'vitest';
import {
  type AuthoringPageMessage,
  chatPageUrl,
  type PageInitConfig,
  type SdkIframeMessage,
} from '../contracts/authoring/page-messages.ts';
import type { ServerAccess } from '../contracts/authoring/server-routes.ts';
import { DEFAULT_PREFERENCES } from '../contracts/preferences.ts';

const runMessages = ['run_started', 'done', 'chat_done', 'aborted', 'error'];

/** Call it inside a test. */
export async function createChatPageHost(shell: Page, config: PageInitConfig) {
  const host = await shell.evaluateHandle(() => {
    const frame = Object.assign(document.createElement('iframe'), { title: 'Chat' });
    frame.style.cssText = 'position:fixed;top:0;left:0;width:420px;height:100%;z-index:100';
    const received: SdkIframeMessage[] = [];
    const post = (message: AuthoringPageMessage) =>
      frame.contentWindow?.postMessage({ ...message, nonce: 'test-nonce' }, '*');
    addEventListener('message', ({ source, data }: MessageEvent<SdkIframeMessage>) => {
      if (source !== frame.contentWindow) return;
      received.push(data);
      if (data.type === 'app_preview_ready') post({ type: 'host_app_ready' });
      if (data.type === 'prepare_prompt') {
        post({ ...data, type: 'prepare_prompt_result', prompt: `[prepared] ${data.prompt}` });
      }
    });
    return { frame, received, post };
  });
  onTestFinished(() => host.evaluate(({ frame }) => frame.remove()));

  const received = () => host.evaluate(({ received }) => received);
  const post = (message: AuthoringPageMessage) =>
    host.evaluate(({ post }, json) => post(JSON.parse(json)), JSON.stringify(message));
  const countReady = async () => (await received()).filter(({ type }) => type === 'ready').length;
  const snapshot = async () =>
    (await received()).findLast((message) => message.type === 'transcript_snapshot');

  return {
    post,
    received,
    snapshot,
    /** The starts and ends of runs, in order. */
    runs: async () =>
      (await received()).map(({ type }) => type).filter((type) => runMessages.includes(type)),
    /** Loads the page afresh, as after a reload of the shell or a restart of the server. */
    async load(server: ServerAccess, overrides: Partial<PageInitConfig> = {}): Promise<Frame> {
      const [saved, readyCount] = [await snapshot(), await countReady()];
      const element = await host.evaluateHandle(
        ({ frame }, src) =>
          new Promise<HTMLIFrameElement>((resolve) => {
            frame.remove();
            document.body.append(Object.assign(frame, { src, onload: () => resolve(frame) }));
          }),
        chatPageUrl(server, { ...DEFAULT_PREFERENCES, locale: 'zh', ...config }),
      );
      const resume = saved?.active && { resumeRunId: saved.runId, resumeAfterSeq: saved.sseSeq };
      const init = { ...config, transcriptSnapshot: saved?.messages, ...resume, ...overrides };
      await post({ type: 'init', sessionId: 'test-session', config: init });
      await vi.waitUntil(async () => (await countReady()) > readyCount);
      return (await element.contentFrame()) as Frame;
    },
  };
}
