// The controls that the e-mail form and the SMS form have in common.
import type { KeyboardEvent, ReactNode } from 'react';
import { useT } from '../../../../store/translate.ts';
import { Field, FormFooter } from '../Field.tsx';
import { Messages, Pill } from '../layout.tsx';
import type { CodeFlow } from './use-code-flow.ts';

/** Enter in a field above the code sends the code, instead of submitting the form. */
export const onEnter = (send: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
  event.preventDefault();
  send();
};

export function CodeField({ flow, onSend }: { flow: CodeFlow; onSend(): void }) {
  const t = useT();
  return (
    <Field
      label={t('marketAccount.codeLabel')}
      placeholder={t('marketAccount.otpPlaceholder')}
      inputMode="numeric"
      autoComplete="one-time-code"
      value={flow.code}
      onChange={(code) => flow.update({ code })}
    >
      <Pill
        isBusy={flow.isSending}
        // Not `disabled`: the button keeps the focus during its countdown.
        aria-disabled={!flow.canSend}
        className="tabular-nums aria-disabled:text-muted"
        onClick={onSend}
      >
        {flow.cooldown > 0
          ? t('marketAccount.resendIn', { n: flow.cooldown })
          : t('marketAccount.sendCode')}
      </Pill>
    </Field>
  );
}

export function ConfirmRow(props: { flow: CodeFlow; label: string; children?: ReactNode }) {
  const { flow, label, children } = props;
  const t = useT();
  const isVerifying = flow.step === 'verifying';
  return (
    <FormFooter messages={<Messages error={flow.error} success={flow.success} />}>
      {children}
      <Pill tone="primary" type="submit" isBusy={isVerifying} disabled={flow.code.trim() === ''}>
        {isVerifying ? t('marketAccount.verifying') : label}
      </Pill>
    </FormFooter>
  );
}
