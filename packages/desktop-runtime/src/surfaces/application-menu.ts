import type { Accelerator } from '../compositor/commands.ts';
import type { MenuItem } from '../interface.ts';
import type { DesktopPage } from '../page.ts';
import type { Window } from '../window.ts';
import { MenuModel } from './menu-model.ts';

/** The key that opens the first menu of the strip. */
const OPEN_MENU = { id: 0, key: 'f10', control: false, alt: false, shift: false, meta: false };

export interface MenuUser {
  name: string;
  showAbout(window: Window | undefined): void;
  quit(): void;
  findPage(pageId: number): DesktopPage | undefined;
}

/** The menu that all windows share, and what its entries do. */
export class ApplicationMenu {
  #user: MenuUser;
  #model: MenuModel;

  constructor(user: MenuUser) {
    this.#user = user;
    this.#model = this.read([]);
  }

  set(items: readonly MenuItem[]): void {
    this.#model = this.read(items);
  }

  read(items: readonly MenuItem[]): MenuModel {
    return new MenuModel(items, this.#user.name);
  }

  get accelerators(): Accelerator[] {
    return [OPEN_MENU, ...this.#model.accelerators];
  }

  show({ compositor }: Window): void {
    const { accelerators } = this;
    compositor.run({ do: 'menu-bar', menus: this.#model.menus, accelerators });
  }

  /** An entry was chosen or its key pressed, while this page had the focus. */
  choose(id: number | undefined, window: Window | undefined, focusedPageId?: number): void {
    const item = this.#model.find(id);
    if (id === OPEN_MENU.id) window?.compositor.run({ do: 'open-menu-bar' });
    else if (item) this.use(item, window, focusedPageId);
  }

  use(item: MenuItem, window: Window | undefined, focusedPageId?: number): void {
    const page = focusedPageId === undefined ? window?.page : this.#user.findPage(focusedPageId);
    new Promise((resolve) => resolve(this.#run(item, window, page))).catch((error) =>
      console.error('[desktop-runtime] a menu entry failed:', error),
    );
  }

  #run(item: MenuItem, window: Window | undefined, page: DesktopPage | undefined): unknown {
    if (item.click) return item.click(window);
    switch (item.role) {
      case 'about':
        return this.#user.showAbout(window);
      case 'quit':
        return this.#user.quit();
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
