import type { ComponentProps } from 'react';
import { cx } from '../class-names.ts';

interface FieldLook {
  /** `plain` has no frame, for a field inside a frame of the screen's own. */
  tone?: 'framed' | 'plain';
  size?: 'sm' | 'md';
}

export type InputProps = Omit<ComponentProps<'input'>, 'size'> & FieldLook;
export type TextareaProps = ComponentProps<'textarea'> & FieldLook;

export function Input({ tone = 'framed', size = 'md', className, ...rest }: InputProps) {
  return <input {...rest} data-size={size} className={cx(classOf(tone), className)} />;
}

export function Textarea({ tone = 'framed', size = 'md', className, ...rest }: TextareaProps) {
  return (
    <textarea
      dir="auto"
      // Otherwise React copies each new value into it, and Ctrl+Z takes back a single letter.
      defaultValue=""
      {...rest}
      data-size={size}
      className={cx(classOf(tone), className)}
    />
  );
}

const classOf = (tone: FieldLook['tone']) => (tone === 'plain' ? 'ui-text' : 'ui-text ui-field');
