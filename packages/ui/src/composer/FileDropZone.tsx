import { type DragEvent, type MouseEvent, type ReactNode, useState } from 'react';

interface FileDropZoneProps {
  /** Shown while files are dragged over the zone. */
  label: string;
  onFiles(files: File[]): void;
  children: ReactNode;
}

/** A chat's column: it accepts files dropped anywhere on it, and its message field has the keyboard. */
export function FileDropZone({ label, onFiles, children }: FileDropZoneProps) {
  const [isOver, setIsOver] = useState(false);
  const handlers = {
    onDragOver(event: DragEvent) {
      if (!event.dataTransfer.types.includes('Files')) return;
      // Without this the window would open the file.
      event.preventDefault();
      setIsOver(true);
    },
    onDragLeave(event: DragEvent) {
      const isInside = event.currentTarget.contains(event.relatedTarget as Node | null);
      if (!isInside) setIsOver(false);
    },
    onDrop(event: DragEvent) {
      setIsOver(false);
      const files = [...event.dataTransfer.files];
      if (files.length === 0) return;
      event.preventDefault();
      onFiles(files);
    },
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the controls in it are reached by keyboard
    <div
      {...handlers}
      onClick={returnKeyboard}
      className="relative flex min-h-0 min-w-0 flex-1 flex-col"
    >
      {children}
      {isOver && (
        <div className="pointer-events-none absolute inset-3 z-floating flex items-center justify-center rounded-2xl border-2 border-dashed border-accent bg-panel/85 text-base font-medium">
          {label}
        </div>
      )}
    </div>
  );
}

/**
 * Who has clicked a control of a card goes on writing. A control that is used by keyboard keeps it, unless
 * it has gone or can't be used again.
 */
function returnKeyboard({ currentTarget: column, target, detail }: MouseEvent): void {
  const control = (target as Element).closest<HTMLButtonElement>('button, a');
  // Events from popups and dialogs bubble here too, through their React portals.
  if (!column.contains(control) || control?.matches('[aria-haspopup]')) return;
  // Later, since the click may open something that takes the keyboard.
  setTimeout(() => {
    // A click by a script, beside which the user types elsewhere.
    if (!document.hasFocus()) return;
    const focused = document.activeElement;
    const isLeft = focused === control && (detail > 0 || control?.disabled);
    if (focused === document.body || isLeft)
      column.querySelector<HTMLElement>('.ui-message-field')?.focus();
  });
}
