// A page has one debugger attachment. Its users share it: the first attaches, the last detaches.
import type { Page } from '@kivostrell/desktop-runtime/interface';

interface Attachment {
  users: number;
  readonly attached: Promise<void>;
}

const attachments = new WeakMap<Page, Attachment>();

/** Resolves with the function that ends this use. If the attachment drops, all uses end with it. */
export async function acquireDebugger(page: Page): Promise<() => void> {
  const attachment = attachments.get(page) ?? attach(page);
  attachment.users++;
  await attachment.attached;
  let isReleased = false;
  return () => {
    if (isReleased) return;
    isReleased = true;
    if (--attachment.users === 0 && attachments.get(page) === attachment)
      void page.debugger.detach();
  };
}

function attach(page: Page): Attachment {
  if (page.debugger.isAttached) throw new Error('CDP_ATTACH_FAILED: debugger already attached');
  const attached = page.debugger.attach('1.3').then(
    () => void page.debugger.once('detached', () => attachments.delete(page)),
    (error) => {
      attachments.delete(page);
      throw error;
    },
  );
  const attachment = { users: 0, attached };
  attachments.set(page, attachment);
  return attachment;
}
