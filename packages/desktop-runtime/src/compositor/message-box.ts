import type { MessageBoxOptions } from '../interface.ts';

interface BoxAnswer {
  button: number;
  isChecked: boolean;
  text: string;
}

/**
 * Shows a message box: modal over the whole window, or inside an element that covers only a part of
 * it. There the caller gives the keyboard back. Runs in the compositor.
 */
export function showMessageBox(
  options: MessageBoxOptions & { buttons: readonly string[]; input?: string; source?: string },
  signal?: AbortSignal,
  { cover, takesFocus = true }: { cover?: HTMLElement; takesFocus?: boolean } = {},
): Promise<BoxAnswer> {
  const { type = 'info', message, detail, image, buttons, checkbox, input, source } = options;
  const add = (parent: Element, tag: string, className = '', text = '') => {
    const made = document.createElement(tag);
    if (className) made.className = className;
    made.textContent = text;
    parent.append(made);
    return made;
  };

  const dialog = add(cover ?? document.body, 'dialog', 'dialog message-box') as HTMLDialogElement;
  dialog.setAttribute('role', type === 'info' ? 'dialog' : 'alertdialog');
  dialog.setAttribute('aria-labelledby', 'box-message');
  add(dialog, 'div', `sign ${type}`, { info: 'i', question: '?', warning: '!', error: '×' }[type]);
  const words = add(dialog, 'div', 'words');
  if (source) add(words, 'p', 'source', source);
  add(words, 'h1', 'headline', message).id = 'box-message';
  if (detail) add(words, 'p', 'detail', detail);
  if (image) Object.assign(add(words, 'img', 'illustration'), { src: image, alt: '' });
  let field: HTMLInputElement | undefined;
  if (input !== undefined) {
    field = add(words, 'input', 'field') as HTMLInputElement;
    field.value = input;
  }
  let check: HTMLInputElement | undefined;
  if (checkbox) {
    const label = add(words, 'label', 'check');
    check = add(label, 'input') as HTMLInputElement;
    check.type = 'checkbox';
    check.checked = checkbox.isChecked ?? false;
    label.append(checkbox.label);
  }
  const row = add(dialog, 'footer', 'dialog-end');

  return new Promise((resolve) => {
    const answer = (button: number) => {
      dialog.close();
      dialog.remove();
      resolve({ button, isChecked: check?.checked ?? false, text: field?.value ?? '' });
    };
    const defaultButton = options.defaultButton ?? 0;
    buttons.forEach((label, index) => {
      const button = add(
        row,
        'button',
        index === defaultButton ? 'button default' : 'button',
        label,
      );
      button.addEventListener('click', () => answer(index));
    });
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault();
      answer(options.cancelButton ?? buttons.length - 1);
    });
    // Only a modal dialog reports Escape as its cancellation.
    cover?.addEventListener('keydown', ({ key }) => {
      if (key === 'Escape') dialog.dispatchEvent(new Event('cancel'));
    });
    signal?.addEventListener('abort', () => dialog.dispatchEvent(new Event('cancel')));
    field?.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return;
      event.preventDefault();
      answer(defaultButton);
    });
    // `show` would focus the dialog.
    if (cover) dialog.open = true;
    else dialog.showModal();
    // A long text scrolls, which must also work by keyboard.
    if (words.scrollHeight > words.clientHeight) words.tabIndex = 0;
    const takeFocus = () => {
      if (field) field.select();
      else (row.children[defaultButton] as HTMLElement | undefined)?.focus();
    };
    if (!cover && buttons.length > 1) holdAnswers();
    else if (takesFocus) takeFocus();

    /**
     * A choice can be made once the box has been on top for half a second without a key press. The
     * user may be typing or clicking elsewhere when it opens, and must not agree to anything by that.
     */
    function holdAnswers(): void {
      const choices = [...row.children] as HTMLButtonElement[];
      let isHeld = false;
      let ticks = 0;
      const tick = () => {
        if (!dialog.open) return clearInterval(timer);
        const isOnTop = [...document.querySelectorAll('dialog:modal')].at(-1) === dialog;
        ticks = isOnTop && !document.hidden ? ticks + 1 : 0;
        const mustHold = ticks <= 10;
        if (mustHold === isHeld) return;
        isHeld = mustHold;
        for (const choice of choices) choice.disabled = isHeld;
        if (isHeld) dialog.focus();
        else takeFocus();
      };
      const timer = setInterval(tick, 50);
      tick();
      dialog.addEventListener('keydown', () => {
        if (isHeld) ticks = 0;
      });
    }

    cover?.addEventListener('pointerdown', (event) => {
      if (event.target !== cover) return;
      event.preventDefault();
      takeFocus();
    });
  });
}
