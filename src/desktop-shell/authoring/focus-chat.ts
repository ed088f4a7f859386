import { desktopAPI } from '../../desktop-api.ts';

/**
 * Gives the keyboard to the app's builder chat, whose page then focuses its message field. While that
 * loads, another field takes its place.
 */
export function focusChat(appId: string): void {
  // Later, because the control that has the focus is still being removed.
  setTimeout(() => {
    const chats = document.querySelectorAll<HTMLElement>(`[data-chat-of="${CSS.escape(appId)}"]`);
    [...chats].at(-1)?.focus();
    desktopAPI()?.appViewTakeKeyboard?.();
  });
}
