import type { Accelerator, KeyRules } from './compositor/commands.ts';
import type { Shortcut } from './interface.ts';
import { readAccelerator } from './surfaces/menu-model.ts';

/** Above the ids of all menu entries. */
const FIRST_SHORTCUT_ID = 1_000_000;

/** What a page does with keys before its scripts see them. */
export class PageKeys {
  shortcuts: readonly Shortcut[] = [];
  readonly locks = new Set<object>();

  rules(host: Record<'firstAccelerators' | 'accelerators', readonly Accelerator[]>): KeyRules {
    const own = this.shortcuts.map(({ accelerator }, index) => ({
      id: FIRST_SHORTCUT_ID + index,
      ...readAccelerator(accelerator),
    }));
    const accelerators = [...host.firstAccelerators, ...own, ...host.accelerators];
    return { accelerators, isLocked: this.locks.size > 0 };
  }

  findShortcut(id: number): Shortcut | undefined {
    return this.shortcuts[id - FIRST_SHORTCUT_ID];
  }
}
