import { Switch as Base } from '@base-ui/react/switch';
import { cx } from '../class-names.ts';

export interface SwitchProps extends Omit<Base.Root.Props, 'className' | 'children'> {
  className?: string;
}

/** Name it with `aria-label`, or put it inside a `<label>`. */
export function Switch({ className, ...rest }: SwitchProps) {
  return (
    <Base.Root {...rest} className={cx('ui-switch', className)}>
      <Base.Thumb className="ui-switch-thumb" />
    </Base.Root>
  );
}
