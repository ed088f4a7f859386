import { Button, cx } from '@kivostrell/ui';
import { ChevronRight } from 'lucide-react';
import { type DragEvent, type ReactNode, useState } from 'react';
import { endDrag, useSidebar } from './sidebar-store.ts';

interface AppSectionProps {
  title: string;
  /** Shown in place of the header, while the title is being edited. */
  titleInput?: ReactNode;
  /** Positioned over the right end of the header. */
  headerRight?: ReactNode;
  /** Makes the section a drop target for apps. */
  onDropApp?(appId: string): void;
  children: ReactNode;
}

/** A collapsible part of the app list. A search looks into collapsed sections too. */
export function AppSection({
  title,
  titleInput,
  headerRight,
  onDropApp,
  children,
}: AppSectionProps) {
  const [isCollapsed, setCollapsed] = useState(false);
  const [isDragOver, setDragOver] = useState(false);
  const isSearching = useSidebar((state) => state.search.trim() !== '');
  const isExpanded = !isCollapsed || isSearching;
  const dropHandlers = {
    onDragOver(event: DragEvent) {
      if (!useSidebar.getState().dragFromId) return;
      event.preventDefault();
      setDragOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragOver(false);
    },
    onDrop() {
      const { dragFromId } = useSidebar.getState();
      setDragOver(false);
      // The row may be gone from its old section before it gets its `dragend`.
      endDrag();
      if (dragFromId) onDropApp?.(dragFromId);
    },
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form controls
    <div
      role="group"
      aria-label={title}
      className={cx(
        'mb-1 rounded-lg -outline-offset-1 outline-accent',
        isDragOver && 'bg-accent/5 outline-1 outline-dashed',
      )}
      {...(onDropApp && dropHandlers)}
    >
      {titleInput || (
        <div className="group relative">
          <Button
            tone="row"
            size="sm"
            data-section
            title={title}
            aria-expanded={isExpanded}
            className="min-h-7.5 gap-1 pr-8 pl-1.5 font-semibold"
            onClick={() => setCollapsed(isExpanded)}
          >
            <ChevronRight
              className={cx('motion-safe:transition-[rotate]', isExpanded && 'rotate-90')}
            />
            <span className="truncate">{title}</span>
          </Button>
          {headerRight}
        </div>
      )}
      {isExpanded && children}
    </div>
  );
}
