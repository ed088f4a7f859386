const chatDocument = () =>
  document.querySelector<HTMLIFrameElement>('iframe[data-main-chat]')?.contentDocument ?? document;
const composerInput = () =>
  chatDocument().querySelector<HTMLTextAreaElement>('[data-composer-input]');

export function focusComposer(): void {
  composerInput()?.focus();
}

/** Focuses the composer after a mouse click; keyboard activation leaves the focus where it is. */
export function focusComposerAfterClick({ detail }: { detail: number }): void {
  if (detail > 0) focusComposer();
}

/** Also true when nothing has the focus, since the next key is then meant for the message. */
export const isComposerFocused = (): boolean =>
  isFocusLost() || document.activeElement === composerInput();

/** Also true of a control that was just hidden: the browser takes the focus from it only later. */
export function isFocusLost(): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body) return true;
  return !focused.checkVisibility() || focused.closest('[inert]') !== null;
}
