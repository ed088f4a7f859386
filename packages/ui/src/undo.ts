type Field = HTMLInputElement | HTMLTextAreaElement;

/**
 * Undo and redo are meant for the text that the user typed. Applied to one that replaced it, as after
 * sending, they would garble it. The browser drops a field's edits when it leaves the page.
 */
export function forgetEdits(field: Field): void {
  const hasFocus = document.activeElement === field;
  field.replaceWith(field);
  if (hasFocus) field.focus({ preventScroll: true });
}

/**
 * The browser keeps one list of edits for all fields of a page. With none left in the user's own field, undo
 * would change another one, and take the keyboard there.
 */
export function keepUndoInField(): void {
  const check = (event: InputEvent) => {
    const { target, inputType } = event;
    const { activeElement } = document;
    if (!inputType.startsWith('history') || target === activeElement) return;
    event.preventDefault();
    // A message's own edits lie below those of a search that followed, which nobody misses.
    if (!(target instanceof HTMLInputElement && activeElement instanceof HTMLTextAreaElement))
      return;
    queueMicrotask(() => {
      forgetEdits(target);
      document.execCommand(inputType === 'historyUndo' ? 'undo' : 'redo');
    });
  };
  addEventListener('beforeinput', check, { capture: true });
}
