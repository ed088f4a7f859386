import type { MessageBoxOptions } from '../interface.ts';
import type { DialogPlace } from './dialog-places.ts';

interface BoxAnswer {
  button: number;
  isChecked: boolean;
  text: string;
}

/** Shows a message box. Runs in the compositor. */
export function showMessageBox(
  options: MessageBoxOptions & { buttons: readonly string[]; input?: string; source?: string },
  place: DialogPlace,
  signal?: AbortSignal,
): Promise<BoxAnswer> {
  const { type = 'info', message, detail, image, buttons, checkbox, input, source } = options;
  const make = (tag: string, className = '', text = '') => {
    const made = document.createElement(tag);
    if (className) made.className = className;
    made.textContent = text;
    return made;
  };
  const add = (parent: Element, ...described: Parameters<typeof make>) => {
    const made = make(...described);
    parent.append(made);
    return made;
  };

  const dialog = make('dialog', 'dialog message-box') as HTMLDialogElement;
  dialog.setAttribute('role', type === 'info' ? 'dialog' : 'alertdialog');
  dialog.ariaLabel = [source, message].filter(Boolean).join(': ');
  dialog.ariaDescription = detail ?? null;
  const sign = { info: 'i', question: '?', warning: '!', error: '×' }[type];
  add(dialog, 'div', `sign ${type}`, sign).ariaHidden = 'true';
  const words = add(dialog, 'div', 'words');
  if (source) add(words, 'p', 'source', source);
  add(words, 'h1', 'headline', message);
  if (detail) add(words, 'p', 'detail', detail);
  if (image) Object.assign(add(words, 'img', 'illustration'), { src: image, alt: '' });
  let field: HTMLInputElement | undefined;
  if (input !== undefined) {
    field = add(words, 'input', 'field') as HTMLInputElement;
    field.value = input;
    field.ariaLabel = message;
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
      place.close(dialog);
      resolve({ button, isChecked: check?.checked ?? false, text: field?.value ?? '' });
    };
    const defaultButton = options.defaultButton ?? 0;
    const choices = buttons.map((label, index) => {
      const className = index === defaultButton ? 'button default' : 'button';
      const button = add(row, 'button', className, label) as HTMLButtonElement;
      button.addEventListener('click', () => answer(index));
      return button;
    });
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault();
      answer(options.cancelButton ?? buttons.length - 1);
    });
    signal?.addEventListener('abort', () => dialog.dispatchEvent(new Event('cancel')));
    field?.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      event.preventDefault();
      answer(defaultButton);
    });
    const takeFocus = () => {
      if (field) field.select();
      // Until the choices may be used, the dialog itself keeps the keyboard.
      else if (choices[defaultButton]?.disabled) dialog.focus();
      else choices[defaultButton]?.focus();
    };
    dialog.tabIndex = -1;
    if (place.mayCoverOthers && buttons.length > 1) holdChoices();
    place.open(dialog, takeFocus);
    // A long text scrolls, which must also work by keyboard.
    if (words.scrollHeight > words.clientHeight) words.tabIndex = 0;

    /**
     * A choice can be made once the box has taken clicks for half a second, without a click or a key press:
     * one that was meant for what stood there before must not agree to anything. A game can make its player
     * click without end where the choice will be.
     */
    function holdChoices(): void {
      let ticks = 0;
      const hold = (isHeld: boolean) => {
        const hasFocus = [dialog, ...choices].some((one) => one === document.activeElement);
        for (const choice of choices) choice.disabled = isHeld;
        if (hasFocus) takeFocus();
      };
      hold(true);
      const timer = setInterval(() => {
        if (!dialog.open) return clearInterval(timer);
        const dialogs = [...document.querySelectorAll('dialog:is(:modal, .beside)')];
        const onTop = dialogs.findLast((one) => one.matches(':modal')) ?? dialogs.at(-1);
        const wasHeld = ticks <= 10;
        ticks = onTop === dialog && !dialog.inert && !document.hidden ? ticks + 1 : 0;
        const isHeld = ticks <= 10;
        if (isHeld !== wasHeld) hold(isHeld);
      }, 50);
      const restart = () => {
        if (ticks <= 10) ticks = 0;
      };
      dialog.addEventListener('keydown', restart);
      dialog.addEventListener('pointerdown', restart, true);
    }
  });
}
