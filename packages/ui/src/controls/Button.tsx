import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cx } from '../class-names.ts';
import { Spinner } from './Spinner.tsx';

export type ButtonTone =
  | 'primary'
  | 'secondary'
  | 'quiet'
  | 'warning'
  | 'danger'
  | 'link'
  /** A full-width row of a list or navigation; `aria-current` and `aria-pressed` highlight it. */
  | 'row'
  /** No look of its own, for cards and other clickable areas. */
  | 'plain';

export interface ButtonProps extends ComponentProps<'button'> {
  tone?: ButtonTone;
  size?: 'sm' | 'md' | 'lg';
  icon?: LucideIcon;
  /** Shows a spinner in place of the icon and ignores clicks, but keeps the focus. */
  isBusy?: boolean;
}

export function Button(props: ButtonProps) {
  const { tone = 'secondary', size = 'md', icon: Icon, isBusy, children, ...rest } = props;
  return (
    <button
      type="button"
      {...rest}
      {...(isBusy && { 'aria-disabled': true, onClick: (event) => event.preventDefault() })}
      data-tone={tone}
      data-size={size}
      className={cx(tone === 'plain' ? 'ui-pressable' : 'ui-pressable ui-button', rest.className)}
    >
      {isBusy ? <Spinner /> : Icon && <Icon />}
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ButtonProps, 'children'> {
  icon: LucideIcon;
  /** The accessible name, also shown as a native tooltip. */
  label: string;
}

export function IconButton({ label, className, ...rest }: IconButtonProps) {
  return (
    <Button
      tone="quiet"
      aria-label={label}
      title={label}
      {...rest}
      className={cx('ui-icon-button', className)}
    />
  );
}
