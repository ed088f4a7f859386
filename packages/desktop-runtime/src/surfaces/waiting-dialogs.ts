import type { Accelerator } from '../compositor/commands.ts';
import type { Remove } from '../interface.ts';
import type { Window } from '../window.ts';

/** Apart from the ids of menu entries and of pages' own shortcuts. */
const ENTER_ID = 999_999;
const F6 = { id: ENTER_ID, key: 'f6', control: false, alt: false, shift: false, meta: false };

/**
 * The dialogs beside which the user can type, of the runtime and of pages. F6 enters the latest, and those
 * of the window itself first, since they lie on top.
 */
export class WaitingDialogs {
  #entrances = new Set<{ enter(): void; isOnTop: boolean; isShown(): boolean }>();
  #onChange: () => void;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  /** They go before a page's own shortcuts. */
  get accelerators(): readonly Accelerator[] {
    return this.#entrances.size > 0 ? [F6] : [];
  }

  /** For a dialog that the window itself renders. */
  addIn(window: Window, request: number, isShown?: () => boolean): Remove {
    const enter = async () => {
      if (!window.isFocused) await window.focus();
      window.compositor.run({ do: 'enter-dialog', request });
    };
    return this.add(enter, true, isShown);
  }

  add(enter: () => void, isOnTop = false, isShown = () => true): Remove {
    const entrance = { enter, isOnTop, isShown };
    this.#entrances.add(entrance);
    if (this.#entrances.size === 1) this.#onChange();
    return () => {
      if (this.#entrances.delete(entrance) && this.#entrances.size === 0) this.#onChange();
    };
  }

  /** False if the accelerator is another one. */
  use(id: number): boolean {
    if (id !== ENTER_ID) return false;
    const entrances = [...this.#entrances].filter(({ isShown }) => isShown());
    (entrances.findLast(({ isOnTop }) => isOnTop) ?? entrances.at(-1))?.enter();
    return true;
  }
}
