import type { MenuItem } from '../interface.ts';
import type { DesktopPage } from '../page.ts';
import type { Window } from '../window.ts';

export interface MenuUse {
  window: Window | undefined;
  /** Where the selection is. */
  page: DesktopPage | undefined;
  about(): void;
  quit(): void;
}

export async function useMenuItem(item: MenuItem, use: MenuUse): Promise<void> {
  if (item.click) return item.click(use.window);
  switch (item.role) {
    case 'about':
      return use.about();
    case 'quit':
      return use.quit();
    case 'close':
      return use.window?.close();
    case 'minimize':
      return use.window?.minimize();
    case 'undo':
    case 'redo':
    case 'cut':
    case 'copy':
    case 'paste':
    case 'selectAll':
      return use.page?.edit(item.role);
    case 'reload':
      return use.page?.reload();
    case 'toggleDevTools':
      return use.page?.isDevToolsOpen ? use.page.closeDevTools() : use.page?.openDevTools();
  }
}
