/** Finds and moves the keyboard focus. Runs in the compositor. */
export function createKeyboardFocus() {
  /** A click from one view into another moves the keyboard but leaves `activeElement` as it was. */
  let reportedView: HTMLElement | undefined;

  /** The element that really has the keyboard. */
  function find(): HTMLElement | null {
    const active = document.activeElement as HTMLElement | null;
    return (active?.matches('.view') && reportedView?.isConnected && reportedView) || active;
  }

  function move(element: HTMLElement | null | undefined): void {
    // Focusing the active element does nothing, also when it has lost the keyboard.
    element?.blur();
    element?.focus();
    reportedView = undefined;
  }

  /** Dialogs give the keyboard back to the active element, so that must be right. */
  function correctActiveElement(): void {
    if (find() !== document.activeElement) move(find());
  }
  addEventListener('pointerdown', correctActiveElement, { capture: true });

  /** For a view whose page has reported that it got the keyboard. */
  function note(view: HTMLElement): void {
    reportedView = view;
  }

  return { find, move, correctActiveElement, note };
}
