import { Select as Base } from '@base-ui/react/select';
import { Check, ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { cx } from '../class-names.ts';
import { trackCapturingPopup } from '../overlays/registry.ts';

export interface SelectProps<Value extends string> {
  /** The accessible name. */
  label: string;
  items: readonly { value: Value; label: string; disabled?: boolean }[];
  value: Value | null;
  onChange(value: Value): void;
  placeholder?: string;
  disabled?: boolean;
  size?: 'sm' | 'md';
  id?: string;
  className?: string;
}

/** A drop-down list for a handful of choices. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, items, value, onChange, size = 'md' } = props;
  const [isOpen, setOpen] = useState(false);
  return (
    <Base.Root
      id={props.id}
      open={isOpen}
      onOpenChange={setOpen}
      items={items}
      value={value}
      onValueChange={(next) => next !== null && onChange(next)}
      disabled={props.disabled}
    >
      <Base.Trigger
        aria-label={label}
        data-size={size}
        className={cx('ui-field ui-select', props.className)}
      >
        <Base.Value placeholder={props.placeholder} className="ui-select-value" />
        <ChevronDown className="text-muted" />
      </Base.Trigger>
      <Base.Portal>
        <Base.Positioner
          alignItemWithTrigger={false}
          align="start"
          sideOffset={4}
          className="z-overlay"
        >
          <Base.Popup
            // Unlike the other popups, this one stays mounted after it closes.
            ref={isOpen ? trackCapturingPopup : undefined}
            aria-label={label}
            className="ui-popup min-w-(--anchor-width) p-1"
          >
            {items.map((item) => (
              <Base.Item
                key={item.value}
                value={item.value}
                disabled={item.disabled}
                className="ui-item"
              >
                <Base.ItemText className="min-w-0 flex-1 truncate">{item.label}</Base.ItemText>
                <Base.ItemIndicator>
                  <Check className="text-accent-text" />
                </Base.ItemIndicator>
              </Base.Item>
            ))}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
