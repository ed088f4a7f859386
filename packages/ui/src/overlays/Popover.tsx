import { Popover as Base } from '@base-ui/react/popover';
import type { ReactElement, ReactNode } from 'react';
import { cx } from '../class-names.ts';
import type { Placement } from './placement.ts';
import { trackCapturingPopup } from './registry.ts';

export interface PopoverProps
  extends Placement,
    Pick<Base.Popup.Props, 'initialFocus' | 'finalFocus' | 'role'> {
  /** The accessible name of the popup. */
  label: string;
  /** The button that opens it. Without one, pass `anchor` and `open`. */
  trigger?: ReactElement;
  anchor?: Base.Positioner.Props['anchor'];
  open?: boolean;
  onOpenChange?(open: boolean): void;
  className?: string;
  children: ReactNode;
}

export function Popover(props: PopoverProps) {
  const { label, trigger, anchor, open, onOpenChange, className, ...rest } = props;
  const { side = 'bottom', align = 'start', ...popup } = rest;
  return (
    <Base.Root open={open} onOpenChange={(next) => onOpenChange?.(next)}>
      {trigger && <Base.Trigger render={trigger} />}
      <Base.Portal>
        <Base.Positioner
          {...{ anchor, side, align }}
          sideOffset={4}
          collisionPadding={8}
          className="z-overlay"
        >
          <Base.Popup
            {...popup}
            ref={trackCapturingPopup}
            aria-label={label}
            className={cx('ui-popup ui-popover', className)}
          />
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
