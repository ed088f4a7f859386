import { COMPOSITOR_HOST } from '../browser/flags.ts';
import type { Connection } from '../browser/protocol.ts';
import { retry } from '../retry.ts';

/** Reads the app id of the installed compositor, which differs in each profile. */
export async function findCompositor(
  connection: Connection,
  isFresh: boolean,
  timeoutMs: number,
): Promise<string | undefined> {
  const { browser } = connection;
  // The list of installed apps can stay hidden in a fresh profile. An existing profile is only
  // loaded once a window opens.
  const { targetId } = await retry(async () => {
    const contexts = await browser.send('Target.getBrowserContexts');
    return browser.send('Target.createTarget', {
      url: 'chrome://iwa-dev',
      ...(isFresh
        ? { hidden: true, browserContextId: contexts.defaultBrowserContextId }
        : { newWindow: true }),
    });
  }, 15_000);
  const list = await connection.attachTo(targetId);
  const deadline = performance.now() + timeoutMs;
  try {
    while (performance.now() < deadline) {
      const { result } = await list.send('Runtime.evaluate', { expression: READ_TEXT });
      const [before = '', after] = String(result.value).split(COMPOSITOR_HOST);
      const found = after === undefined ? undefined : /\b[a-z2-7]{56}\b/.exec(before)?.[0];
      if (found) return found;
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    return undefined;
  } finally {
    browser.post('Target.closeTarget', { targetId });
  }
}

/** All text of the page, including shadow roots. */
const READ_TEXT = `(function read(node) {
  const parts = [node.data ?? ''];
  if (node.shadowRoot) parts.push(read(node.shadowRoot));
  for (const child of node.childNodes) parts.push(read(child));
  return parts.join(' ');
})(document.documentElement)`;
