import { type ReactNode, useId } from 'react';

/** A labelled control; `beside` is rendered next to the label. */
export function Field(props: {
  label: string;
  beside?: ReactNode;
  /** A function receives the id for the control; plain children must label themselves. */
  children: ReactNode | ((id: string) => ReactNode);
}) {
  const { label, beside, children } = props;
  const id = useId();
  return (
    <div className="flex flex-col gap-2">
      <div className="flex min-h-5 items-center gap-2">
        {typeof children === 'function' ? (
          <label htmlFor={id} className="font-medium">
            {label}
          </label>
        ) : (
          <span className="font-medium">{label}</span>
        )}
        {beside}
      </div>
      {typeof children === 'function' ? children(id) : children}
    </div>
  );
}
