// A two-level select: the left column picks a group, the right one holds its choices.
import { Check, ChevronRight } from 'lucide-react';
import { type ReactElement, type Ref, useId, useRef, useState } from 'react';
import { cx } from '../class-names.ts';
import { Popover } from '../overlays/Popover.tsx';
import { Button } from './Button.tsx';

export interface CascadeItem {
  id: string;
  label: string;
  disabled?: boolean;
  disabledHint?: string;
  /** Only the first level below is shown. */
  children?: readonly CascadeItem[];
}

/** The ids of a top-level item and of one of its children. */
export type CascadeValue = readonly [string, string];

export interface CascadingSelectProps {
  /** The accessible name of the panel. */
  label: string;
  items: readonly CascadeItem[];
  value?: CascadeValue | undefined;
  onChange?(value: CascadeValue): void;
  /** The button that opens the panel. */
  trigger: ReactElement;
  /** In pixels. */
  panelWidth?: number;
  placement?: 'top' | 'bottom';
}

export function CascadingSelect(props: CascadingSelectProps) {
  const [isOpen, setOpen] = useState(false);
  const activeButton = useRef<HTMLButtonElement>(null);
  return (
    <Popover
      label={props.label}
      trigger={props.trigger}
      side={props.placement ?? 'top'}
      open={isOpen}
      onOpenChange={setOpen}
      initialFocus={activeButton}
      className="p-0"
    >
      <CascadingPanel {...props} activeButton={activeButton} onClose={() => setOpen(false)} />
    </Popover>
  );
}

interface PanelProps extends CascadingSelectProps {
  activeButton: Ref<HTMLButtonElement>;
  onClose(): void;
}

function CascadingPanel(props: PanelProps) {
  const { items, value, onChange, panelWidth = 360, activeButton, onClose } = props;
  const children = useRef<HTMLDivElement>(null);
  const childrenId = useId();
  const [hoveredId, setHoveredId] = useState<string | undefined>();
  const active = findActiveItem(items, hoveredId, value);
  return (
    <div style={{ width: panelWidth }} className="flex max-h-80">
      <div className="overflow-y-auto p-1" style={{ width: Math.round(panelWidth * 0.46) }}>
        {items.map((item) => (
          <Button
            key={item.id}
            tone="row"
            disabled={item.disabled}
            title={item.disabled ? item.disabledHint : undefined}
            ref={item === active ? activeButton : undefined}
            aria-controls={childrenId}
            aria-expanded={item === active}
            className={cx(
              'aria-expanded:bg-hover',
              item.id === value?.[0] ? 'text-accent-text' : 'text-primary',
            )}
            onPointerEnter={() => !item.disabled && setHoveredId(item.id)}
            onFocus={() => setHoveredId(item.id)}
            // Lets keyboard users move into the right column.
            onClick={() => children.current?.querySelector<HTMLElement>(':enabled')?.focus()}
          >
            <span className="min-w-0 flex-1 truncate">{item.label}</span>
            {item.disabled && <small className="truncate">{item.disabledHint}</small>}
            {!item.disabled && item.children?.length ? <ChevronRight className="size-3" /> : null}
          </Button>
        ))}
      </div>
      <div
        ref={children}
        id={childrenId}
        className="flex-1 overflow-y-auto border-l border-line p-1"
      >
        {!active?.children?.length && <p className="px-2.5 py-2 text-muted">—</p>}
        {active?.children?.map((child) => {
          const isSelected = value?.[0] === active.id && value[1] === child.id;
          return (
            <Button
              key={child.id}
              tone="row"
              disabled={child.disabled}
              title={child.disabled ? child.disabledHint : undefined}
              aria-pressed={isSelected}
              className="text-primary aria-pressed:bg-accent/16 aria-pressed:text-accent-text"
              onClick={() => {
                onChange?.([active.id, child.id]);
                onClose();
              }}
            >
              {isSelected && <Check />}
              <span className="min-w-0 flex-1 truncate">{child.label}</span>
            </Button>
          );
        })}
      </div>
    </div>
  );
}

/** The item whose children are shown. */
export function findActiveItem(
  items: readonly CascadeItem[],
  hoveredId: string | undefined,
  value: CascadeValue | undefined,
): CascadeItem | undefined {
  const wanted = hoveredId ?? value?.[0] ?? items.find(({ disabled }) => !disabled)?.id;
  return wanted === undefined ? items[0] : items.find(({ id }) => id === wanted);
}
