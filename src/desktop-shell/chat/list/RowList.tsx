import { IconButton } from '@kivostrell/ui';
import { ArrowDown } from 'lucide-react';
import { type ReactNode, useEffect, useLayoutEffect, useReducer, useRef, useState } from 'react';
import { useT } from '../../../store/translate.ts';
import { copySelection } from './copy-selection.ts';
import { ListView, type Row } from './list-view.ts';

interface RowListProps<R extends Row> {
  label: string;
  rows: readonly R[];
  estimateHeight(row: R): number;
  renderRow(row: R): ReactNode;
  /** The list scrolls to the end whenever this changes. */
  followKey: string | undefined;
  onNearTop(): void;
}

/** A virtualised list that opens at its end and stays there as content is added. */
export function RowList<R extends Row>(props: RowListProps<R>) {
  const { label, rows, estimateHeight, renderRow, followKey, onNearTop } = props;
  const t = useT();
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  const [view] = useState(() => new ListView<R>(estimateHeight, rerender));
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const range = view.rangeOf(rows);

  useLayoutEffect(() => {
    if (box.current && content.current) return view.attach(box.current, content.current);
  }, [view]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key is the trigger
  useLayoutEffect(() => view.showEnd(), [view, followKey]);
  useLayoutEffect(() => view.settle(rows, range));
  useEffect(() => {
    view.onNearTop = onNearTop;
  });

  const returnToEnd = () => {
    view.showEnd();
    // The button is about to unmount, so move the focus to the list.
    box.current?.focus({ preventScroll: true });
  };

  return (
    <div className="message-pane">
      <div
        ref={box}
        role="log"
        aria-label={label}
        aria-live="off"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the list is scrolled with the keys
        tabIndex={0}
        className="message-list"
        onCopy={copySelection}
      >
        <div style={{ height: range.above }} />
        <div ref={content}>
          {rows.slice(range.first, range.end).map((row) => (
            <div key={row.key} data-row-key={row.key} className="message-list-row">
              {renderRow(row)}
            </div>
          ))}
        </div>
        <div style={{ height: range.below }} />
        <div className="message-list-end" />
      </div>
      {view.isAway && (
        <IconButton
          icon={ArrowDown}
          label={t('messages.jumpToEnd')}
          className="absolute bottom-3 left-1/2 size-8.5 -translate-x-1/2 rounded-full border border-line bg-raised shadow-raised"
          onClick={returnToEnd}
        />
      )}
    </div>
  );
}
