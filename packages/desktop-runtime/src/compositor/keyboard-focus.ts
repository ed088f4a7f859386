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

  /**
   * Call it before a dialog takes the keyboard, and the result after the dialog has closed: by itself,
   * it would return to the active element. A view that gets the keyboard for a moment only takes it
   * from the dialog again, and then no page receives any keys.
   */
  function lend(): (fallback: HTMLElement | undefined) => void {
    const owner = find();
    const active = document.activeElement as HTMLElement | null;
    if (active?.matches('.view')) active.blur();
    const canOwn = () => owner?.isConnected && owner !== document.body && !owner.inert;
    return (fallback) => move(canOwn() ? owner : fallback);
  }

  /**
   * Call it before a view becomes inert or is removed. As the active element, it would take the
   * keyboard along even from the page that really has it.
   */
  function release(view: HTMLElement, fallback: HTMLElement | undefined): void {
    const owner = find();
    if (view === owner) move(fallback);
    else if (view === document.activeElement) move(owner);
  }

  /** For a view whose page has reported that it got the keyboard. */
  function note(view: HTMLElement): void {
    reportedView = view;
  }

  // Views receive their keys themselves. One that arrives here while a view is the active element
  // means that no page has the keyboard, and a click on a view would not change that.
  addEventListener(
    'keydown',
    () => {
      if (document.activeElement?.matches('.view')) move(find());
    },
    { capture: true },
  );

  return { find, move, lend, release, note };
}
