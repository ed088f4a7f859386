import { AlertDialog } from '@base-ui/react/alert-dialog';

interface ConfirmDialogProps {
  isOpen: boolean;
  title: string;
  detail: string;
  confirmLabel: string;
  cancelLabel: string;
  /** Also told when people leave without an answer. */
  onAnswer(isConfirmed: boolean): void;
}

/** Asks before something that can't be taken back. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { isOpen, title, detail, confirmLabel, cancelLabel, onAnswer } = props;
  return (
    <AlertDialog.Root open={isOpen} onOpenChange={(open) => !open && onAnswer(false)}>
      <AlertDialog.Portal>
        <AlertDialog.Backdrop className="fixed inset-0 z-50 bg-black/50" />
        <AlertDialog.Popup className="fixed top-1/2 left-1/2 z-50 w-96 max-w-[calc(100vw-3rem)] -translate-1/2 rounded-2xl border border-line bg-raised p-5 text-primary shadow-raised outline-none">
          <AlertDialog.Title className="font-semibold wrap-anywhere">{title}</AlertDialog.Title>
          <AlertDialog.Description className="mt-2 text-muted">{detail}</AlertDialog.Description>
          <div className="mt-5 flex justify-end gap-2">
            <AlertDialog.Close className="quiet-button">{cancelLabel}</AlertDialog.Close>
            <button
              type="button"
              className="main-button danger-button"
              onClick={() => onAnswer(true)}
            >
              {confirmLabel}
            </button>
          </div>
        </AlertDialog.Popup>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
