// Whatever operates a page asks here before it sends real clicks and keys. They take the window's
// keyboard, and would swallow what the user is typing elsewhere.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../../core/desktop.ts';
import { within } from '../page/live-page.ts';

const FOCUS_QUERY_TIMEOUT_MS = 300;

/**
 * Whether to imitate input with DOM events. A hidden page never gets the keyboard, since the user may
 * begin to type at any moment. A page that doesn't answer in time counts as typed in.
 */
export async function mustImitateInput(operated: Page): Promise<boolean> {
  const shown = getDesktop().windows.flatMap(({ page, views }) => [
    page,
    ...views.filter(({ isVisible }) => isVisible).map((view) => view.page),
  ]);
  if (!shown.includes(operated)) return true;
  const ask = (page: Page) =>
    within(FOCUS_QUERY_TIMEOUT_MS, page.run<boolean>(callSource(hasTextFocus))).catch(() => true);
  return (await Promise.all(shown.filter((page) => page !== operated).map(ask))).includes(true);
}

/** Runs in a page. What has the focus inside a frame or a shadow root is unknown, so they count. */
function hasTextFocus(): boolean {
  const element = document.activeElement;
  return (
    document.hasFocus() && Boolean(element?.matches(':read-write, iframe') || element?.shadowRoot)
  );
}
