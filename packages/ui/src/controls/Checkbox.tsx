import { Checkbox as Base } from '@base-ui/react/checkbox';
import { Check, Minus } from 'lucide-react';
import type { ReactNode } from 'react';
import { cx } from '../class-names.ts';

export interface CheckboxProps extends Omit<Base.Root.Props, 'className' | 'children'> {
  /** The visible label. Without one, pass `aria-label`. */
  children?: ReactNode;
  className?: string;
}

export function Checkbox({ children, className, ...rest }: CheckboxProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: Base UI renders the input.
    <label className={cx('ui-checkbox-label', className)}>
      <Base.Root {...rest} className="ui-checkbox">
        <Base.Indicator>{rest.indeterminate ? <Minus /> : <Check />}</Base.Indicator>
      </Base.Root>
      {children}
    </label>
  );
}
