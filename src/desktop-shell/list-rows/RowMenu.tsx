import { Menu } from '@kivostrell/ui';
import { type ReactNode, useEffect } from 'react';
import type { RowMenuState } from './RowMenuButton.tsx';

/** The open menu of a row. */
export function RowMenu({ menu, children }: { menu: RowMenuState; children: ReactNode }) {
  const { anchor, openedBy, setOpenedBy } = menu;
  useEffect(() => {
    if (openedBy !== 'keyboard') return;
    // Wait until the menu has focused its own popup.
    const timer = setTimeout(() => {
      if (document.activeElement?.role === 'menuitem') return;
      document.querySelector<HTMLElement>('[role="menu"] [role="menuitem"]')?.focus();
    }, 50);
    return () => clearTimeout(timer);
  }, [openedBy]);
  return (
    <Menu
      open
      anchor={anchor}
      // Back to where it was opened, whose keys move and rename the row. An item may have replaced the
      // row with a text field, which must then keep the focus.
      finalFocus={() => anchor.current !== null}
      onOpenChange={(isOpen) => !isOpen && setOpenedBy(null)}
    >
      {children}
    </Menu>
  );
}
