import { Tooltip as Base } from '@base-ui/react/tooltip';
import type { ReactElement, ReactNode } from 'react';
import type { Placement } from './placement.ts';
import { trackPopup } from './registry.ts';

export interface TooltipProps extends Placement {
  content: ReactNode;
  /** A focusable element that has an accessible name of its own. */
  children: ReactElement;
}

export function Tooltip({ content, children, side = 'top', align = 'center' }: TooltipProps) {
  return (
    <Base.Root disabled={!content}>
      <Base.Trigger delay={400} render={children} />
      <Base.Portal>
        <Base.Positioner side={side} align={align} sideOffset={6} className="z-tooltip">
          <Base.Popup ref={trackPopup} role="tooltip" className="ui-popup ui-tooltip">
            {content}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
