import { Menu } from '@base-ui/react/menu';
import { type RefObject, useEffect, useRef } from 'react';
import { Icon, type IconName } from '../Icon.tsx';

export type MenuEntry = [icon: IconName, label: string, act: () => void];

/** What can be done with a conversation. Mounted only while it is open: there are hundreds of rows. */
export function RowMenu(props: {
  anchor: RefObject<HTMLButtonElement | null>;
  entries: MenuEntry[];
  isByKeyboard: boolean;
  onClose(): void;
}) {
  const { anchor, entries, isByKeyboard, onClose } = props;
  const popup = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isByKeyboard) return;
    // After the menu has taken the focus for itself.
    const timer = setTimeout(
      () => popup.current?.querySelector<HTMLElement>('[role=menuitem]')?.focus(),
      50,
    );
    return () => clearTimeout(timer);
  }, [isByKeyboard]);
  return (
    <Menu.Root open onOpenChange={(isOpen) => !isOpen && onClose()}>
      {/* Beside its conversation, but not cut off by the list. */}
      <Menu.Portal container={anchor.current?.closest('li')}>
        <Menu.Positioner
          anchor={anchor}
          positionMethod="fixed"
          side="bottom"
          align="start"
          sideOffset={4}
          className="z-30"
        >
          <Menu.Popup
            ref={popup}
            finalFocus={anchor}
            className="min-w-36 rounded-xl border border-line bg-raised p-1 text-primary shadow-raised outline-none"
          >
            {entries.map(([icon, label, act]) => (
              <Menu.Item
                key={icon}
                className="flex cursor-pointer items-center gap-2.5 rounded-lg px-2.5 py-1.5 outline-none data-highlighted:bg-(--kivo-interactive-hover)"
                onClick={act}
              >
                <Icon name={icon} className="size-4 text-muted" />
                {label}
              </Menu.Item>
            ))}
          </Menu.Popup>
        </Menu.Positioner>
      </Menu.Portal>
    </Menu.Root>
  );
}
