import { trackCapturingPopup } from '@kivostrell/ui';
import { LockKeyhole } from 'lucide-react';
import { useT } from '../../store/translate.ts';

/** Lies over the stable copy while the editor is open: it can be seen, but not clicked. */
export function MainAppReadOnlyOverlay() {
  const t = useT();
  return (
    <div
      ref={trackCapturingPopup}
      role="status"
      className="absolute inset-0 z-raised grid place-items-center bg-panel/55 p-6"
    >
      <div className="flex w-full max-w-85 flex-col items-center gap-3 rounded-2xl border border-line-strong bg-raised p-5 text-center shadow-raised">
        <LockKeyhole className="size-8.5 stroke-[1.5]" />
        <p className="text-balance whitespace-pre-line">{t('branch.readOnly')}</p>
      </div>
    </div>
  );
}
