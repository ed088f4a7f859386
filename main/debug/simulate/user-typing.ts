// Whatever operates a page asks here first, since its clicks and keys would take the keyboard from the
// user, who may be typing in that page or elsewhere.
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../../core/desktop.ts';
import { within } from '../page/live-page.ts';
import { StepFailure } from './step-failure.ts';

const FOCUS_QUERY_TIMEOUT_MS = 300;
const TYPING_PAUSE_MS = 2000;
const MAX_WAIT_MS = 20_000;

/** Runs a step of an agent in the page as soon as the user doesn't type there. */
export async function inTypingPause<T>(page: Page, runStep: () => Promise<T>): Promise<T> {
  const { typing } = getDesktop();
  const isTyping = () =>
    typing.page === page && typing.lastAt > performance.now() - TYPING_PAUSE_MS;
  const deadline = performance.now() + MAX_WAIT_MS;
  while (isTyping()) {
    if (performance.now() > deadline)
      throw new StepFailure('USER_TYPING', 'The user is typing there', 'Try again later');
    await sleep(100);
  }
  await page.lendForms();
  return page.besideUser(runStep);
}

/**
 * Whether to imitate input with DOM events. A hidden page never gets the keyboard, since the user may
 * begin to type at any moment. A page that doesn't answer in time counts as typed in.
 */
export async function mustImitateInput(operated: Page): Promise<boolean> {
  const { typing, windows } = getDesktop();
  // The user is there, and may go on at any moment.
  if (typing.page === operated) return true;
  const shown = windows.flatMap(({ page, views }) => [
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
