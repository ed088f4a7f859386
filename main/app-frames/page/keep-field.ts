/**
 * A dialog of the shell makes the frame inert, so the browser takes the focus from the field in it right
 * before it leaves the frame. The field gets it back with the keyboard. Sent as source text: no imports
 * or outer variables.
 */
export function keepField(): void {
  let field: HTMLElement | undefined;
  let leftAt = Number.NEGATIVE_INFINITY;
  addEventListener('focusout', ({ target }) => {
    field = target as HTMLElement;
    leftAt = performance.now();
  });
  addEventListener('blur', () => {
    if (performance.now() - leftAt > 100) field = undefined;
  });
  addEventListener('focus', () => {
    if (document.activeElement === document.body) field?.focus({ preventScroll: true });
  });
}
