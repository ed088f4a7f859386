// A choice on two levels: the left column opens the right one, which holds what can be chosen.
import { type CSSProperties, type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { Icon } from './Icon.tsx';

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
  items: readonly CascadeItem[];
  value?: CascadeValue | undefined;
  onChange?(value: CascadeValue): void;
  /** Opens the panel. */
  trigger: ReactNode;
  /** In pixels. */
  panelWidth?: number;
  placement?: 'top' | 'bottom';
}

const TRIGGER_ATTR = 'data-cascading-trigger';

export function CascadingSelect(props: CascadingSelectProps) {
  const { trigger, panelWidth = 360, placement = 'top' } = props;
  const wrapper = useRef<HTMLSpanElement>(null);
  const [style, setStyle] = useState<CSSProperties | null>(null);
  const close = () => setStyle(null);
  const closeAndReturn = () => {
    close();
    wrapper.current?.querySelector<HTMLElement>('button')?.focus();
  };
  const toggle = () => {
    const box = wrapper.current?.getBoundingClientRect();
    setStyle(style || !box ? null : panelStyle(box, panelWidth, placement, window));
  };
  return (
    <>
      {/* biome-ignore lint/a11y: the trigger inside is the control; its clicks come through here. */}
      <span
        ref={wrapper}
        {...{ [TRIGGER_ATTR]: '' }}
        onClick={(event) => {
          event.stopPropagation();
          toggle();
        }}
      >
        {trigger}
      </span>
      {style &&
        createPortal(
          <CascadingPanel {...props} style={style} onLeave={close} onClose={closeAndReturn} />,
          document.body,
        )}
    </>
  );
}

interface PanelProps extends CascadingSelectProps {
  style: CSSProperties;
  /** The person has gone elsewhere. */
  onLeave(): void;
  /** The person goes on at the trigger. */
  onClose(): void;
}

function CascadingPanel(props: PanelProps) {
  const { items, value, onChange, panelWidth = 360, style, onClose } = props;
  const panel = useRef<HTMLDivElement>(null);
  const children = useRef<HTMLDivElement>(null);
  const childrenId = useId();
  const [hoveredId, setHoveredId] = useState<string | undefined>();
  const active = findActiveItem(items, hoveredId, value);
  useClosing(panel, props);
  return (
    <div
      ref={panel}
      style={style}
      className="fixed z-9999 flex max-h-80 overflow-hidden rounded-xl border border-line bg-raised text-sm text-primary shadow-raised"
    >
      <div className="overflow-y-auto p-1" style={{ width: Math.round(panelWidth * 0.46) }}>
        {items.map((item) => (
          <button
            key={item.id}
            type="button"
            disabled={item.disabled}
            title={item.disabled ? item.disabledHint : undefined}
            aria-controls={childrenId}
            aria-expanded={item === active}
            className={`cascade-item ${item.id === value?.[0] ? 'text-accent-text' : ''}`}
            onPointerEnter={() => !item.disabled && setHoveredId(item.id)}
            onFocus={() => setHoveredId(item.id)}
            // By keyboard this is the way into the right column.
            onClick={() => children.current?.querySelector<HTMLElement>(':enabled')?.focus()}
          >
            <span className="min-w-0 flex-1 truncate">{item.label}</span>
            {item.disabled && <small className="truncate">{item.disabledHint}</small>}
            {!item.disabled && item.children?.length ? (
              <Icon name="chevron" className="size-3" />
            ) : null}
          </button>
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
            <button
              key={child.id}
              type="button"
              disabled={child.disabled}
              title={child.disabled ? child.disabledHint : undefined}
              aria-pressed={isSelected}
              className="cascade-item"
              onClick={() => {
                onChange?.([active.id, child.id]);
                onClose();
              }}
            >
              {isSelected && <span aria-hidden="true">✓</span>}
              <span className="min-w-0 flex-1 truncate">{child.label}</span>
            </button>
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

/** Above or below the trigger, and within the window. */
export function panelStyle(
  box: Pick<DOMRect, 'left' | 'top'>,
  width: number,
  placement: 'top' | 'bottom',
  viewport: { innerWidth: number; innerHeight: number },
): CSSProperties {
  const left = Math.max(8, Math.min(box.left, viewport.innerWidth - width - 8));
  return placement === 'top'
    ? { left, width, bottom: viewport.innerHeight - box.top + 4 }
    : { left, width, top: box.top + 28 };
}

function useClosing(
  panel: { current: HTMLElement | null },
  handlers: Pick<PanelProps, 'onLeave' | 'onClose'>,
): void {
  const latest = useRef(handlers);
  latest.current = handlers;
  useEffect(() => {
    panel.current?.querySelector<HTMLElement>('[aria-expanded=true]')?.focus();
    const closeOutside = ({ target }: MouseEvent) => {
      const isInside =
        target instanceof Element &&
        (panel.current?.contains(target) || target.closest(`[${TRIGGER_ATTR}]`));
      if (!isInside) latest.current.onLeave();
    };
    const closeByKey = ({ key }: KeyboardEvent) => key === 'Escape' && latest.current.onClose();
    // The click that opened the panel is still on its way.
    const timer = setTimeout(() => document.addEventListener('click', closeOutside), 10);
    document.addEventListener('keydown', closeByKey);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('click', closeOutside);
      document.removeEventListener('keydown', closeByKey);
    };
  }, [panel]);
}
