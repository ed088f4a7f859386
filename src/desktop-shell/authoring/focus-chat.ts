import { desktopAPI } from '../../desktop-api.ts';

const chatOf = (appId: string) => `[data-chat-of="${CSS.escape(appId)}"]`;

/**
 * Gives the keyboard to the app's builder chat, whose page then focuses its message field. While that
 * loads, another field takes its place.
 */
export function focusChat(appId: string): void {
  // Later, because the control that has the focus is still being removed.
  setTimeout(() => {
    [...document.querySelectorAll<HTMLElement>(chatOf(appId))].at(-1)?.focus();
    desktopAPI()?.appViewTakeKeyboard?.();
  });
}

/** Moves the focus from the field that stood in for the page's own. */
export const focusChatPage = (appId: string) =>
  document.querySelector<HTMLIFrameElement>(`iframe${chatOf(appId)}`)?.focus();
