const composerInput = () => document.querySelector<HTMLTextAreaElement>('[data-composer-input]');

/** Where people go on: at the question that stands in the input's place, or in the input. */
export function focusComposer(): void {
  const question = document.querySelector<HTMLElement>('[data-decision]');
  (question ?? composerInput())?.focus();
}

/** Whoever has clicked goes on writing; whoever uses the keyboard stays where they are. */
export function focusComposerAfterClick({ detail }: { detail: number }): void {
  // The input may be drawn only now.
  if (detail > 0) setTimeout(focusComposer);
}

/** Also when nothing else has the focus: the next key was meant for the message. */
export function isComposerFocused(): boolean {
  const focused = document.activeElement;
  return !focused || focused === document.body || focused === composerInput();
}
