import { type DragEvent, type ReactNode, useState } from 'react';

interface FileDropZoneProps {
  /** Shown while files are dragged over the zone. */
  label: string;
  onFiles(files: File[]): void;
  children: ReactNode;
}

/** A column that accepts files dropped anywhere on it. */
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
    <div {...handlers} className="relative flex min-h-0 min-w-0 flex-1 flex-col">
      {children}
      {isOver && (
        <div className="pointer-events-none absolute inset-3 z-floating flex items-center justify-center rounded-2xl border-2 border-dashed border-accent bg-panel/85 text-base font-medium">
          {label}
        </div>
      )}
    </div>
  );
}
