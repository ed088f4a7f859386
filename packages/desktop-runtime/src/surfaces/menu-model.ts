// Turns menu definitions into renderable items and accelerators.
import type { Accelerator, ShownItem, ShownMenu } from '../compositor/commands.ts';
import type { MenuItem, MenuRole } from '../interface.ts';

interface Role {
  label: string;
  /** Shown beside the label; the page itself acts on these keys. */
  keys?: string;
  accelerator?: string;
}

/** Roles missing here are macOS-only and are omitted. */
const roles: Partial<Record<MenuRole, Role>> = {
  about: { label: 'About %' },
  quit: { label: 'Quit %', accelerator: 'CmdOrCtrl+Q' },
  close: { label: 'Close Window', accelerator: 'CmdOrCtrl+W' },
  minimize: { label: 'Minimize' },
  undo: { label: 'Undo', keys: 'Ctrl+Z' },
  redo: { label: 'Redo', keys: 'Ctrl+Shift+Z' },
  cut: { label: 'Cut', keys: 'Ctrl+X' },
  copy: { label: 'Copy', keys: 'Ctrl+C' },
  paste: { label: 'Paste', keys: 'Ctrl+V' },
  selectAll: { label: 'Select All', keys: 'Ctrl+A' },
  reload: { label: 'Reload', keys: 'Ctrl+R' },
  toggleDevTools: { label: 'Developer Tools', keys: 'F12' },
};

export class MenuModel {
  readonly items: ShownItem[];
  readonly accelerators: Accelerator[] = [];
  #programName: string;
  #found = new Map<number, MenuItem>();
  #lastId = 0;

  constructor(items: readonly MenuItem[], programName: string) {
    this.#programName = programName;
    this.items = this.#show(items);
  }

  /** The entries of the first level as the menus of a bar. */
  get menus(): ShownMenu[] {
    return this.items.flatMap((item) =>
      item.kind === 'entry' && item.items ? [{ label: item.label, items: item.items }] : [],
    );
  }

  find(id: number | undefined): MenuItem | undefined {
    return id === undefined ? undefined : this.#found.get(id);
  }

  #show(items: readonly MenuItem[]): ShownItem[] {
    const shown = items.flatMap((item) => this.#showItem(item));
    // Omitted items must not leave leading, trailing or doubled separators.
    return shown.filter((item, index) => {
      if (item.kind !== 'separator') return true;
      return index > 0 && shown[index - 1]?.kind === 'entry' && hasEntryAfter(shown, index);
    });
  }

  #showItem(item: MenuItem): ShownItem[] {
    if (item.type === 'separator') return [{ kind: 'separator' }];
    const role = item.role ? roles[item.role] : undefined;
    if (item.role && !role) return [];
    const id = ++this.#lastId;
    this.#found.set(id, item);
    const isEnabled = item.isEnabled ?? true;
    const accelerator = item.accelerator ?? role?.accelerator;
    if (accelerator && isEnabled) {
      this.accelerators.push({ id, ...readAccelerator(accelerator) });
    }
    if (item.isVisible === false) return [];
    return [
      {
        kind: 'entry',
        id,
        label: item.label ?? role?.label.replace('%', this.#programName) ?? '',
        keys: keysText(accelerator ?? role?.keys ?? ''),
        isEnabled,
        mark: item.isChecked ? (item.type === 'radio' ? 'dot' : 'check') : undefined,
        items: item.items && this.#show(item.items),
      },
    ];
  }
}

function hasEntryAfter(items: ShownItem[], index: number): boolean {
  return items.slice(index + 1).some(({ kind }) => kind === 'entry');
}

const isMac = process.platform === 'darwin';

export function readAccelerator(text: string): Omit<Accelerator, 'id'> {
  // The last part may itself be a plus or a minus sign.
  const parts = text.split(/\+(?!$)/).map((part) => part.toLowerCase());
  const key = parts.pop() ?? '';
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const hasEither = has('cmdorctrl', 'commandorcontrol');
  return {
    key: { plus: '+', space: ' ', esc: 'escape', return: 'enter' }[key] ?? key,
    control: has('ctrl', 'control') || (hasEither && !isMac),
    meta: has('cmd', 'command', 'super', 'meta') || (hasEither && isMac),
    alt: has('alt', 'option'),
    shift: has('shift'),
  };
}

function keysText(accelerator: string): string {
  const text = accelerator.replace(/CmdOrCtrl|CommandOrControl/i, 'Ctrl').replace('Plus', '+');
  if (!isMac) return text;
  return text.replace('Ctrl+', '⌘').replace('Shift+', '⇧').replace('Alt+', '⌥');
}
