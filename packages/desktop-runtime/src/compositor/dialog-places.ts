import type { createKeyboardFocus } from './keyboard-focus.ts';
import type { Texts } from './texts.ts';

/** Where a dialog stands, and whether it has the keyboard. */
export interface DialogPlace {
  /** What was there before can be anything that the user is about to click. */
  readonly mayCoverOthers: boolean;
  /** `takeFocus` focuses the dialog's first control. */
  open(dialog: HTMLDialogElement, takeFocus: () => void): void;
  close(dialog: HTMLDialogElement): void;
}

/** Runs in the compositor. */
export function createDialogPlaces(
  focus: ReturnType<typeof createKeyboardFocus>,
  findWindowPage: () => HTMLElement | undefined,
  getTexts: () => Texts,
) {
  /** For a dialog that answers a click or key of the user: it covers the window and has the keyboard. */
  function onTop(): DialogPlace {
    const returnKeyboard = focus.lend();
    return {
      mayCoverOthers: true,
      open(dialog, takeFocus) {
        document.body.append(dialog);
        dialog.showModal();
        takeFocus();
      },
      close(dialog) {
        dialog.close();
        dialog.remove();
        returnKeyboard(findWindowPage());
      },
    };
  }

  /**
   * For any other dialog: the user goes on typing and clicking beside it. A click or F6 enters it, which
   * `enter` does.
   */
  function beside(): DialogPlace & { enter(): void } {
    let returnKeyboard: ReturnType<typeof focus.lend> | undefined;
    let enter = () => {};
    return {
      mayCoverOthers: true,
      open(dialog, takeFocus) {
        dialog.classList.add('beside');
        addHint(dialog);
        const lend = () => {
          if (!dialog.contains(document.activeElement)) returnKeyboard = focus.lend();
        };
        enter = () => {
          dialog.inert = false;
          lend();
          takeFocus();
        };
        dialog.addEventListener('pointerdown', lend, true);
        dialog.addEventListener('mousedown', (event) => {
          // A click on its text.
          if ((event.target as Element).closest('button, input, select, [tabindex="0"]')) return;
          event.preventDefault();
          if (!dialog.contains(document.activeElement)) takeFocus();
        });
        cancelByEscape(dialog, dialog);
        // Whoever clicks just now means what was there before.
        dialog.inert = true;
        setTimeout(() => {
          dialog.inert = false;
        }, 500);
        document.body.append(dialog);
        // A full-screen page would hide it. The browser ends full screen for a page's own dialogs.
        if (document.fullscreenElement) void document.exitFullscreen();
        // `show` would focus the dialog.
        dialog.open = true;
        announce(dialog);
      },
      close(dialog) {
        const hadFocus = dialog.contains(document.activeElement);
        dialog.remove();
        if (hadFocus) returnKeyboard?.(findWindowPage());
      },
      enter: () => enter(),
    };
  }

  /** For the dialog of a page, which it covers. */
  function inPage(cover: HTMLElement, isAsked: boolean) {
    let returnKeyboard = focus.lend();
    const lend = () => {
      if (!cover.contains(document.activeElement)) returnKeyboard = focus.lend();
    };
    cover.addEventListener('pointerdown', lend, true);
    let enter = () => {};
    return {
      mayCoverOthers: false,
      open(dialog: HTMLDialogElement, takeFocus: () => void) {
        enter = takeFocus;
        cancelByEscape(cover, dialog);
        cover.addEventListener('pointerdown', (event) => {
          if (event.target !== cover) return;
          event.preventDefault();
          takeFocus();
        });
        addHint(dialog);
        cover.append(dialog);
        dialog.open = true;
        if (isAsked) takeFocus();
        else announce(dialog);
      },
      close: (dialog: HTMLDialogElement) => dialog.remove(),
      enter() {
        lend();
        enter();
      },
      returnKeyboard: (fallback?: HTMLElement) => returnKeyboard(fallback),
    };
  }

  function addHint(dialog: HTMLDialogElement): void {
    const hint = document.createElement('p');
    hint.className = 'hint';
    hint.textContent = getTexts().enterDialog;
    dialog.append(hint);
  }

  /** The focus stays where it is, so a screen reader would say nothing of the dialog. */
  function announce({ ariaLabel, ariaDescription }: HTMLDialogElement): void {
    const texts = [ariaLabel, ariaDescription, getTexts().enterDialog];
    document.ariaNotify?.(texts.filter(Boolean).join('\n'));
  }

  /** Only a modal dialog reports Escape as its cancellation. */
  function cancelByEscape(listener: HTMLElement, dialog: HTMLDialogElement): void {
    listener.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape') return;
      // The page that gets the keyboard back must not get this key too.
      event.preventDefault();
      dialog.dispatchEvent(new Event('cancel'));
    });
  }

  return { onTop, beside, inPage };
}
