// Files can be dropped anywhere on a chat pane. The pane dispatches them as a window event, and its
// composer picks them up.
import { type DragEvent, useEffect, useState } from 'react';

const PANE_FILE_DROP_EVENT = 'kivostrell:chat-files-dropped';

/** For the input: one call for each dropped file. */
export function usePaneFileDrop(takeFile: (file: File) => void): void {
  useEffect(() => {
    const takeFiles = (event: Event) => {
      const files: unknown = (event as CustomEvent).detail?.files;
      if (!Array.isArray(files)) return;
      for (const file of files) if (file instanceof File) takeFile(file);
    };
    window.addEventListener(PANE_FILE_DROP_EVENT, takeFiles);
    return () => window.removeEventListener(PANE_FILE_DROP_EVENT, takeFiles);
  }, [takeFile]);
}

/** For the pane: spread `handlers` on its element, and show a drop hint while `isOver`. */
export function useFileDropZone() {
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
      window.dispatchEvent(new CustomEvent(PANE_FILE_DROP_EVENT, { detail: { files } }));
    },
  };
  return { isOver, handlers };
}
