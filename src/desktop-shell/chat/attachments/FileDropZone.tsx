import type { ReactNode } from 'react';
import { useT } from '../../../store/translate.ts';
import { useFileDropZone } from '../../pane-file-drop.ts';

/** Accepts files dropped anywhere on the chat pane. */
export function FileDropZone({ children }: { children: ReactNode }) {
  const t = useT();
  const { isOver, handlers } = useFileDropZone();
  return (
    <div {...handlers} className="relative flex min-h-0 flex-1 flex-col">
      {children}
      {isOver && (
        <div className="pointer-events-none absolute inset-3 z-floating flex items-center justify-center rounded-2xl border-2 border-dashed border-accent bg-panel/85 text-base font-medium">
          {t('composer.dropFiles')}
        </div>
      )}
    </div>
  );
}
