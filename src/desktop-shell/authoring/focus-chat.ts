import { desktopAPI } from '../../desktop-api.ts';

/**
 * Gives the keyboard to the app's builder chat, whose page then focuses its message field. While that
 * loads, another field takes its place.
 */
export function focusChat(appId: string): void {
  // Later, because the control that has the focus is still being removed.
  setTimeout(() => {
    const chats = document.querySelectorAll<HTMLElement>(`[data-chat-of="${CSS.escape(appId)}"]`);
    const chat = [...chats].at(-1);
    if (chat) chat.focus();
    // The field that is about to appear takes the keyboard from no other control.
    else (document.activeElement as HTMLElement).blur();
    desktopAPI()?.appViewTakeKeyboard?.();
  });
}
