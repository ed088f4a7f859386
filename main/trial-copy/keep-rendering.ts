import type { Page } from '@kivostrell/desktop-runtime/interface';
import { acquireDebugger } from '../page-debugger/attachment.ts';

/**
 * The browser renders a page that nobody sees twice a second, and only then reports closed dialogs and
 * ended transitions. A screencast makes it render at once. Its images are as small as they can be.
 */
export async function keepRendering(page: Page): Promise<void> {
  await acquireDebugger(page);
  const { debugger: session } = page;
  session.on('message', ({ method, params }) => {
    if (method !== 'Page.screencastFrame') return;
    const { sessionId } = params as { sessionId: number };
    session.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
  });
  const smallest = { format: 'jpeg', quality: 1, maxWidth: 16, maxHeight: 16 };
  const start = () => session.send('Page.startScreencast', smallest);
  // It ends with a document whose successor has another process.
  page.on('dom-ready', () => void start().catch(() => {}));
  await start();
}
