// Real clicks and keys need the window's keyboard focus, so they would swallow what the user is
// typing elsewhere. Whatever operates an app asks here first, and imitates its input if need be.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { isTrialCopyId } from '../../../contracts/package/trial-copy-id.ts';
import { getAppViewManager } from '../../app-views/current-manager.ts';
import { getDesktop } from '../../core/desktop.ts';
import { within } from '../page/live-page.ts';

const FOCUS_QUERY_TIMEOUT_MS = 300;

/**
 * A page that doesn't answer in time counts as typed in. Trial copies never get the keyboard: the user
 * may begin to type at any moment, and would press buttons in a view that is never shown.
 */
export async function isUserTypingOutside(operated: Page): Promise<boolean> {
  const manager = getAppViewManager();
  if (isTrialCopyId(manager?.findByWebContentsId(operated.id)?.appId)) return true;
  const views = manager?.listViews().filter(({ view }) => view.window && view.isVisible) ?? [];
  const others = [...getDesktop().windows, ...views]
    .map(({ page }) => page)
    .filter((page) => page !== operated);
  const ask = (page: Page) =>
    within(FOCUS_QUERY_TIMEOUT_MS, page.run<boolean>(callSource(hasTextFocus))).catch(() => true);
  return (await Promise.all(others.map(ask))).includes(true);
}

/** Runs in a page. What has the focus inside a frame or a shadow root is unknown, so they count. */
function hasTextFocus(): boolean {
  const element = document.activeElement;
  return (
    document.hasFocus() && Boolean(element?.matches(':read-write, iframe') || element?.shadowRoot)
  );
}
