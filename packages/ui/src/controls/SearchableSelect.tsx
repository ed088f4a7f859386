// A drop-down list with a search field, for choices from long lists.
import { Combobox } from '@base-ui/react/combobox';
import { Check, ChevronDown } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cx } from '../class-names.ts';
import { trackCapturingPopup } from '../overlays/registry.ts';

export interface SearchableSelectItem {
  value: string;
  label: string;
  /** Searched instead of the label. */
  searchText?: string | undefined;
  leading?: ReactNode;
  trailing?: ReactNode;
}

export interface SearchableSelectProps {
  /** The accessible name; the selected item's label is appended to it. */
  label: string;
  value: string;
  items: readonly SearchableSelectItem[];
  onChange(value: string): void;
  placeholder: string;
  searchPlaceholder: string;
  emptyText: string;
  /** With `onCreateOption`: offers what was typed when nothing matches it. */
  createOptionText?: ((query: string) => string) | undefined;
  onCreateOption?: ((query: string) => void) | undefined;
  disabled?: boolean | undefined;
  /** In pixels; a longer list scrolls. */
  maxMenuHeight?: number | undefined;
  className?: string | undefined;
  onFocus?(): void;
  onBlur?(): void;
}

const newItem = '\0new';

export function SearchableSelect(props: SearchableSelectProps) {
  const { label, value, items, placeholder, searchPlaceholder, emptyText } = props;
  const [query, setQuery] = useState('');
  const selected = items.find((item) => item.value === value) ?? null;
  const shown = itemsFor(query, props);

  const choose = (item: SearchableSelectItem | null) => {
    if (!item) return;
    if (item.value === newItem) props.onCreateOption?.(query.trim());
    else props.onChange(item.value);
  };
  return (
    <Combobox.Root
      items={shown}
      filter={null}
      value={selected}
      onValueChange={choose}
      isItemEqualToValue={(one, other) => one.value === other.value}
      inputValue={query}
      onInputValueChange={setQuery}
      autoHighlight
      loopFocus={false}
      disabled={props.disabled ?? false}
    >
      <Combobox.Trigger
        aria-label={`${label}: ${selected?.label ?? placeholder}`}
        onFocus={props.onFocus}
        onBlur={props.onBlur}
        className={cx('ui-field ui-select w-full', props.className)}
      >
        {selected?.leading}
        <span className={`min-w-0 flex-1 truncate ${selected ? '' : 'text-muted'}`}>
          {selected?.label ?? placeholder}
        </span>
        <Combobox.Icon className="text-muted transition-transform data-popup-open:rotate-180">
          <ChevronDown />
        </Combobox.Icon>
      </Combobox.Trigger>
      <Combobox.Portal>
        <Combobox.Positioner align="start" sideOffset={4} className="z-overlay">
          <Combobox.Popup
            aria-label={label}
            ref={trackCapturingPopup}
            className="ui-popup flex w-(--anchor-width) flex-col overflow-hidden"
          >
            <Combobox.Input
              aria-label={searchPlaceholder}
              placeholder={searchPlaceholder}
              onKeyDown={(event) => {
                // Enter would close the list although nothing was selected.
                if (event.key === 'Enter' && shown.length === 0) event.preventBaseUIHandler();
              }}
              className="w-full border-b border-line bg-transparent px-3.5 py-2.5 outline-none placeholder:text-muted"
            />
            <Combobox.Empty className="px-3.5 py-4 text-center text-muted empty:hidden">
              {emptyText}
            </Combobox.Empty>
            <Combobox.List
              className="overflow-y-auto overscroll-contain p-1 empty:p-0"
              style={{ maxHeight: props.maxMenuHeight ?? 300 }}
            >
              {(item: SearchableSelectItem) => <Row key={item.value} item={item} />}
            </Combobox.List>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}

const Row = ({ item }: { item: SearchableSelectItem }) => (
  <Combobox.Item
    value={item}
    className={cx(
      'ui-item py-2',
      item.value === newItem && 'justify-center text-center text-accent-text',
    )}
  >
    {item.leading}
    <span className={item.value === newItem ? 'wrap-anywhere' : 'min-w-0 flex-1 truncate'}>
      {item.label}
    </span>
    {item.trailing}
    <Combobox.ItemIndicator>
      <Check className="text-accent-text" />
    </Combobox.ItemIndicator>
  </Combobox.Item>
);

/** Every word of the query must be found. */
function itemsFor(query: string, props: SearchableSelectProps): SearchableSelectItem[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const matching = props.items.filter(({ searchText, label }) => {
    const text = (searchText ?? label).toLowerCase();
    return words.every((word) => text.includes(word));
  });
  if (matching.length > 0 || words.length === 0 || !props.onCreateOption) return matching;
  const typed = query.trim();
  return [{ value: newItem, label: props.createOptionText?.(typed) ?? typed }];
}
