// Takes the document that a page shows off the network, without loading it anew.
import type { ProtocolSession } from './browser/protocol.ts';
import { callSource } from './messages/page-script.ts';

const MARK = 'desktop.confined';

/** Stops the script that follows it in any other document: the page may have loaded again meanwhile. */
export const onlyConfined = `if (!window[Symbol.for('${MARK}')]) throw new Error('PAGE_RELOADED: the page has loaded again. Repeat this');\n`;

export async function confineDocument(
  protocol: ProtocolSession,
  policy: string,
  onRefused: () => void,
): Promise<void> {
  const evaluate = async (expression: string) => {
    const options = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await protocol.send('Runtime.evaluate', options);
    if (exceptionDetails) throw new Error(`PAGE_NOT_CONFINED: ${exceptionDetails.text}`);
    return result.value;
  };
  const isNew = await evaluate(callSource(addPolicy, policy, MARK));
  if (!isNew) return;
  evaluate(callSource(untilRefused, policy)).then(onRefused, () => {});
  // No policy covers WebRTC, and each frame that the page adds has its own.
  const { identifier } = await protocol.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `if (top !== window) ${callSource(removeWebRtc)}`,
    runImmediately: true,
  });
  const remove = protocol.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return;
    remove();
    protocol.post('Page.removeScriptToEvaluateOnNewDocument', { identifier });
  });
  await evaluate(`${onlyConfined}${callSource(removeWebRtc)}`);
}

function removeWebRtc(): void {
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) {
    Reflect.deleteProperty(window, name);
  }
}

/** Also to the frames that the page's scripts can use. False if it has been added before. */
function addPolicy(policy: string, mark: string): boolean {
  const confine = ({ document, frames }: Window) => {
    const meta = document.createElement('meta');
    meta.httpEquiv = 'Content-Security-Policy';
    meta.content = policy;
    // It stays in force without its element.
    document.head.append(meta);
    meta.remove();
    for (let index = 0; index < frames.length; index++) {
      const inner = frames[index];
      try {
        if (inner?.document.head) confine(inner);
      } catch {
        // A frame of another site.
      }
    }
  };
  const key = Symbol.for(mark);
  if (Reflect.has(window, key)) return false;
  confine(window);
  return Reflect.defineProperty(window, key, { value: true });
}

function untilRefused(policy: string): Promise<void> {
  return new Promise((resolve) => {
    addEventListener('securitypolicyviolation', ({ originalPolicy }) => {
      if (originalPolicy === policy) resolve();
    });
  });
}
