import { Button, Dialog, type DialogProps, Spinner } from '@kivostrell/ui';
import { useRef } from 'react';
import { useT } from '../../store/translate.ts';

interface AppBranchConfirmModalProps extends Pick<DialogProps, 'finalFocus'> {
  title: string;
  message: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Something is lost, so that Enter cancels. */
  destructiveAction?: boolean;
  /** The operation is running: there are no buttons, and nothing cancels it. */
  busy?: boolean;
  busyMessage?: string;
  /** The operation ends with the Main view. */
  returnsToMain?: boolean;
  onConfirm(): void;
  onCancel(): void;
}

/** Confirms a branch operation, then stays open while it runs. Its host shows and hides it. */
export function AppBranchConfirmModal(props: AppBranchConfirmModalProps) {
  const { busy, destructiveAction, onCancel } = props;
  const t = useT();
  const confirm = useRef<HTMLButtonElement>(null);
  const buttons = (
    <>
      <Button onClick={onCancel}>{props.cancelLabel ?? t('branch.cancel')}</Button>
      <Button
        ref={confirm}
        tone={destructiveAction ? 'danger' : 'primary'}
        onClick={props.onConfirm}
      >
        {props.confirmLabel ?? t('branch.confirm')}
      </Button>
    </>
  );
  return (
    <Dialog
      open
      size="sm"
      title={props.title}
      description={!busy && <span className="whitespace-pre-line">{props.message}</span>}
      actions={!busy && buttons}
      initialFocus={destructiveAction ? undefined : confirm}
      finalFocus={props.finalFocus}
      onClose={() => !busy && onCancel()}
    >
      {busy && (
        <div role="status" className="flex items-center gap-3">
          <Spinner className={destructiveAction ? 'size-5 text-danger' : 'size-5 text-accent'} />
          <div>
            <p>{props.busyMessage ?? t('branch.working')}</p>
            {props.returnsToMain && (
              <p className="text-xs text-muted">{t('branch.returnsToMain')}</p>
            )}
          </div>
        </div>
      )}
    </Dialog>
  );
}
