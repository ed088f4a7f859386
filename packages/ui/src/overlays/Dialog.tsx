import { Dialog as Base } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import { type ReactNode, useId, useRef } from 'react';
import { cx } from '../class-names.ts';
import { Button, IconButton } from '../controls/Button.tsx';
import { useSeen } from '../use-seen.ts';
import { trackQuestion } from './questions.ts';
import { trackModal, trackPopup } from './registry.ts';

export interface DialogProps extends Pick<Base.Popup.Props, 'initialFocus' | 'finalFocus'> {
  open: boolean;
  /** Called for Escape, a click on the backdrop and the close button. */
  onClose(): void;
  title: ReactNode;
  description?: ReactNode;
  /** Adds a close button with this accessible name. */
  closeLabel?: string;
  /** Buttons for the footer, the main one last. */
  actions?: ReactNode;
  /** `left` and `right` make it a full-height drawer. */
  position?: 'center' | 'left' | 'right';
  size?: 'sm' | 'md' | 'lg' | 'xl';
  /** An `alertdialog` needs an answer: it ignores clicks on the backdrop. */
  role?: 'dialog' | 'alertdialog';
  className?: string;
  children?: ReactNode;
  /**
   * Set it if the dialog answers no click or key of the user. It then leaves them the keyboard and the
   * rest of the page, and shows this text, which must name the key that enters it.
   */
  unaskedHint?: string | undefined;
}

export function Dialog(props: DialogProps) {
  const { open, onClose, title, description, closeLabel, actions, children } = props;
  const { position = 'center', size = 'md', role = 'dialog', unaskedHint } = props;
  if (unaskedHint) return open && <Question {...props} hint={unaskedHint} />;
  return (
    <Base.Root
      open={open}
      onOpenChange={(next) => !next && onClose()}
      disablePointerDismissal={role === 'alertdialog'}
    >
      <Base.Portal>
        <Base.Backdrop forceRender className="ui-backdrop" />
        <Base.Popup
          ref={trackModal}
          role={role}
          initialFocus={props.initialFocus}
          finalFocus={props.finalFocus}
          data-position={position}
          data-size={size}
          className={cx('ui-dialog', props.className)}
        >
          <div className={cx('px-5', closeLabel && 'pr-12')}>
            <Base.Title className="text-base font-semibold wrap-anywhere">{title}</Base.Title>
            {description && (
              <Base.Description className="mt-1.5 text-muted">{description}</Base.Description>
            )}
          </div>
          {children && (
            <div className="-my-1 min-h-0 grow overflow-y-auto px-5 py-1">{children}</div>
          )}
          {actions && <div className="mt-1 flex justify-end gap-2 px-5">{actions}</div>}
          {closeLabel && (
            <IconButton
              icon={X}
              label={closeLabel}
              className="absolute top-4 right-3"
              onClick={onClose}
            />
          )}
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  );
}

/** A `ref` callback for a question that lies above the page. */
export const trackQuestionPopup = (element: HTMLElement | null) => {
  const stops = [trackPopup(element), trackQuestion(element)];
  return () => {
    for (const stop of stops) stop?.();
  };
};

function Question(props: DialogProps & { hint: string }) {
  const { onClose, title, description, actions, children, hint } = props;
  const id = useId();
  const [describes, holds] = [`${id}description`, `${id}content`];
  const content = useRef<HTMLDivElement>(null);
  const isSeen = useSeen(content);
  return (
    <section
      ref={trackQuestionPopup}
      role={props.role ?? 'dialog'}
      aria-labelledby={id}
      // What it asks about often stands in its content.
      aria-describedby={
        cx(Boolean(description) && describes, Boolean(children) && holds) || undefined
      }
      tabIndex={-1}
      data-position="beside"
      data-size={props.size ?? 'md'}
      className={cx('ui-dialog', props.className)}
      onKeyDown={(event) => {
        if (event.key === 'Escape' && !event.defaultPrevented) onClose();
      }}
    >
      {/* A click goes to what was there before. */}
      <div ref={content} inert={!isSeen} className="flex min-h-0 flex-col gap-4">
        <div className="px-5">
          <h2 id={id} className="text-base font-semibold wrap-anywhere">
            {title}
          </h2>
          {description && (
            <div id={describes} className="mt-1.5 text-muted">
              {description}
            </div>
          )}
        </div>
        {children && (
          <div id={holds} className="-my-1 min-h-0 grow overflow-y-auto px-5 py-1">
            {children}
          </div>
        )}
        {actions && <div className="mt-1 flex justify-end gap-2 px-5">{actions}</div>}
      </div>
      <p data-question-hint className="-mt-1 px-5 text-right text-xs text-muted">
        {hint}
      </p>
    </section>
  );
}

export interface ConfirmDialogProps extends Pick<DialogProps, 'unaskedHint'> {
  open: boolean;
  title: string;
  description: ReactNode;
  confirmLabel: string;
  cancelLabel: string;
  tone?: 'danger' | 'primary';
  canConfirm?: boolean;
  /** Escape answers `false`. */
  onAnswer(isConfirmed: boolean): void;
  children?: ReactNode;
}

/** Asks before an action that cannot be undone. Cancel comes first, so it gets the focus. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { confirmLabel, cancelLabel, tone = 'danger', canConfirm = true } = props;
  const { onAnswer, ...dialog } = props;
  return (
    <Dialog
      {...dialog}
      role="alertdialog"
      size="sm"
      onClose={() => onAnswer(false)}
      actions={
        <>
          <Button onClick={() => onAnswer(false)}>{cancelLabel}</Button>
          <Button tone={tone} disabled={!canConfirm} onClick={() => onAnswer(true)}>
            {confirmLabel}
          </Button>
        </>
      }
    />
  );
}
