const composerInput = () => document.querySelector<HTMLTextAreaElement>('[data-composer-input]');

/** Where people go on writing. */
export const focusComposer = () => composerInput()?.focus();

/** Also when nothing else has the focus: the next key was meant for the message. */
export function isComposerFocused(): boolean {
  const focused = document.activeElement;
  return !focused || focused === document.body || focused === composerInput();
}
