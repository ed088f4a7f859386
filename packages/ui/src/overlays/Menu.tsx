import { Menu as Base } from '@base-ui/react/menu';
import { Check, ChevronRight, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactElement, ReactNode } from 'react';
import { cx } from '../class-names.ts';
import type { Placement } from './placement.ts';
import { trackCapturingPopup } from './registry.ts';

interface MenuPopupProps extends Placement, Pick<Base.Popup.Props, 'finalFocus' | 'aria-label'> {
  anchor?: Base.Positioner.Props['anchor'];
  className?: string;
  children: ReactNode;
}

export interface MenuProps extends MenuPopupProps {
  /** The button that opens it. Without one, pass `anchor` and `open`. */
  trigger?: ReactElement;
  open?: boolean;
  onOpenChange?(open: boolean): void;
}

export function Menu({ trigger, open, onOpenChange, ...popup }: MenuProps) {
  return (
    <Base.Root open={open} onOpenChange={(next) => onOpenChange?.(next)}>
      {trigger && <Base.Trigger render={trigger} />}
      <MenuPopup {...popup} />
    </Base.Root>
  );
}

export interface MenuItemProps extends Omit<ComponentProps<typeof Base.Item>, 'className'> {
  icon?: LucideIcon;
  tone?: 'danger';
  /** Shown at the end of the row: a shortcut, or why the item is disabled. */
  hint?: ReactNode;
  /** Makes the item one of a set of choices, with a check mark on the selected one. */
  isSelected?: boolean;
  className?: string;
}

export function MenuItem(props: MenuItemProps) {
  const { icon: Icon, tone, hint, isSelected, className, children, ...rest } = props;
  const choice = isSelected !== undefined && { role: 'menuitemradio', 'aria-checked': isSelected };
  return (
    <Base.Item {...rest} {...choice} data-tone={tone} className={cx('ui-item', className)}>
      {Icon && <Icon className="opacity-70" />}
      <span className="min-w-0 flex-1">{children}</span>
      {hint && <span className="text-xs text-muted">{hint}</span>}
      {isSelected && <Check className="text-accent-text" />}
    </Base.Item>
  );
}

export function Submenu(props: {
  label: ReactNode;
  icon?: LucideIcon;
  disabled?: boolean;
  children: ReactNode;
}) {
  const { label, icon: Icon, disabled, children } = props;
  return (
    <Base.SubmenuRoot>
      <Base.SubmenuTrigger disabled={disabled} className="ui-item">
        {Icon && <Icon className="opacity-70" />}
        <span className="min-w-0 flex-1">{label}</span>
        <ChevronRight className="text-muted" />
      </Base.SubmenuTrigger>
      <MenuPopup>{children}</MenuPopup>
    </Base.SubmenuRoot>
  );
}

export const MenuSeparator = () => <Base.Separator className="mx-1.5 my-1 h-px bg-line" />;

function MenuPopup({ anchor, side, align = 'start', className, ...popup }: MenuPopupProps) {
  return (
    <Base.Portal>
      <Base.Positioner {...{ anchor, side, align }} sideOffset={4} className="z-overlay">
        <Base.Popup
          {...popup}
          ref={trackCapturingPopup}
          className={cx('ui-popup ui-menu', className)}
        />
      </Base.Positioner>
    </Base.Portal>
  );
}
