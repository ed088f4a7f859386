// Files can be dropped anywhere on a chat pane. The pane dispatches them as a window event, and its
// composer picks them up.
import { useEffect, useEffectEvent } from 'react';

const PANE_FILE_DROP_EVENT = 'kivostrell:chat-files-dropped';

export const dropOnPane = (files: File[]) =>
  window.dispatchEvent(new CustomEvent(PANE_FILE_DROP_EVENT, { detail: { files } }));

export function usePaneFileDrop(takeFiles: (files: File[]) => void): void {
  const receive = useEffectEvent((event: Event) => {
    const files: unknown = (event as CustomEvent).detail?.files;
    if (Array.isArray(files)) takeFiles(files.filter((file) => file instanceof File));
  });
  useEffect(() => {
    window.addEventListener(PANE_FILE_DROP_EVENT, receive);
    return () => window.removeEventListener(PANE_FILE_DROP_EVENT, receive);
  }, []);
}
