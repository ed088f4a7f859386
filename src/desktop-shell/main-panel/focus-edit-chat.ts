/** Gives the keyboard to the app's edit chat, whose page then focuses its message field. */
export function focusEditChat(appId: string): void {
  // Later, because the control that has the focus is still being removed.
  setTimeout(() =>
    document.querySelector<HTMLIFrameElement>(`[data-chat-of="${CSS.escape(appId)}"]`)?.focus(),
  );
}
