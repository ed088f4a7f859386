import type { Accelerator } from '../compositor/commands.ts';
import type { MenuItem } from '../interface.ts';
import type { DesktopPage } from '../page.ts';
import type { Window } from '../window.ts';
import { MenuModel } from './menu-model.ts';

const plain = { control: false, alt: false, shift: false, meta: false };
/** F10, or Alt on its own, opens the first menu. */
const OPEN_FIRST = ['f10', 'alt'].map((key) => ({ id: 0, key, ...plain }));

interface MenuActions {
  name: string;
  showAbout(window: Window | undefined): void;
  quit(): void;
  /** The user has chosen an entry, which may open a dialog. */
  noteChoice(window: Window): void;
  findPage(pageId: number): DesktopPage | undefined;
}

/** The menu that all windows share, and what its entries do. */
export class ApplicationMenu {
  #actions: MenuActions;
  #model: MenuModel;

  constructor(actions: MenuActions) {
    this.#actions = actions;
    this.#model = this.read([]);
  }

  set(items: readonly MenuItem[]): void {
    this.#model = this.read(items);
  }

  read(items: readonly MenuItem[]): MenuModel {
    return new MenuModel(items, this.#actions.name);
  }

  get accelerators(): Accelerator[] {
    if (process.platform === 'darwin') return [...OPEN_FIRST, ...this.#model.accelerators];
    // Alt with a menu's first letter opens it. Ids of 0 and below stand for menus, by negated
    // index.
    const openers = this.#model.menus.map(({ label }, index) => ({
      id: -index,
      key: label[0]?.toLowerCase() ?? '',
      ...plain,
      alt: true,
    }));
    return [...OPEN_FIRST, ...this.#model.accelerators, ...openers];
  }

  show({ compositor }: Window): void {
    const { accelerators } = this;
    compositor.run({ do: 'menu-bar', menus: this.#model.menus, accelerators });
  }

  /** Runs the entry that was clicked or whose shortcut was pressed, for the focused page. */
  choose(id: number | undefined, window: Window | undefined, focusedPageId?: number): void {
    const item = this.#model.find(id);
    if (id !== undefined && id <= 0) window?.compositor.run({ do: 'open-menu-bar', index: -id });
    else if (item) this.use(item, window, focusedPageId);
  }

  use(item: MenuItem, window: Window | undefined, focusedPageId?: number): void {
    if (window) this.#actions.noteChoice(window);
    const page = focusedPageId === undefined ? window?.page : this.#actions.findPage(focusedPageId);
    Promise.try(() => this.#run(item, window, page)).catch((error) =>
      console.error('[desktop-runtime] a menu entry failed:', error),
    );
  }

  #run(item: MenuItem, window: Window | undefined, page: DesktopPage | undefined): unknown {
    if (item.click) return item.click(window);
    switch (item.role) {
      case 'about':
        return this.#actions.showAbout(window);
      case 'quit':
        return this.#actions.quit();
      case 'close':
        return window?.close();
      case 'minimize':
        return window?.minimize();
      case 'undo':
      case 'redo':
      case 'cut':
      case 'copy':
      case 'paste':
      case 'selectAll':
        return page?.edit(item.role);
      case 'reload':
        return page?.reload();
      case 'toggleDevTools':
        return page?.isDevToolsOpen ? page.closeDevTools() : page?.openDevTools();
    }
  }
}
