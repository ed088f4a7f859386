import type { Connection } from '../browser/protocol.ts';
import { retry } from '../retry.ts';
import { COMPOSITOR_HOST } from './site.ts';

/** Waits until the site that draws windows is installed; answers its name, new in each profile. */
export async function installCompositor(connection: Connection): Promise<string> {
  const { browser } = connection;
  // The list of installed sites stays out of sight; it opens once the profile is loaded.
  const { targetId } = await retry(async () => {
    const contexts = await browser.send('Target.getBrowserContexts');
    return browser.send('Target.createTarget', {
      url: 'chrome://iwa-dev',
      hidden: true,
      browserContextId: contexts.defaultBrowserContextId,
    });
  }, 15_000);
  const list = await connection.attachTo(targetId);
  try {
    return await retry(async () => {
      const { result } = await list.send('Runtime.evaluate', { expression: READ_TEXT });
      const [before = '', after] = String(result.value).split(COMPOSITOR_HOST);
      const found = after === undefined ? undefined : /\b[a-z2-7]{56}\b/.exec(before)?.[0];
      if (found) return found;
      throw new Error('The browser did not install the page that draws the windows.');
    }, 30_000);
  } finally {
    browser.tell('Target.closeTarget', { targetId });
  }
}

/** All text of the page, also that inside of its components. */
const READ_TEXT = `(function read(node) {
  const parts = [node.data ?? ''];
  if (node.shadowRoot) parts.push(read(node.shadowRoot));
  for (const child of node.childNodes) parts.push(read(child));
  return parts.join(' ');
})(document.documentElement)`;
