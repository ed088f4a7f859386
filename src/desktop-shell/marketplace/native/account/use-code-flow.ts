import { useEffect, useState } from 'react';

const RESEND_DELAY_S = 60;

interface CodeFlowState {
  /** The e-mail address or the phone number. */
  recipient: string;
  code: string;
  step: 'idle' | 'code_sent' | 'verifying';
  isSending: boolean;
  /** Seconds until another code may be requested. */
  cooldown: number;
  error: string;
  success: string;
}

export const NO_MESSAGES = { error: '', success: '' };

export type CodeFlow = ReturnType<typeof useCodeFlow>;

/** What the e-mail form and the SMS form share: a code is sent, typed and verified. */
export function useCodeFlow() {
  const [state, setState] = useState<CodeFlowState>({
    recipient: '',
    code: '',
    step: 'idle',
    isSending: false,
    cooldown: 0,
    ...NO_MESSAGES,
  });
  const update = (fields: Partial<CodeFlowState>) => setState((old) => ({ ...old, ...fields }));
  const isCounting = state.cooldown > 0;
  useEffect(() => {
    if (!isCounting) return;
    const tick = () => setState((old) => ({ ...old, cooldown: Math.max(0, old.cooldown - 1) }));
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }, [isCounting]);

  return {
    ...state,
    update,
    canSend: state.recipient.trim() !== '' && !isCounting && !state.isSending,
    canVerify: state.code.trim() !== '' && state.step !== 'verifying',
    beginSend: () => update({ ...NO_MESSAGES, isSending: true }),
    sent: (success: string) =>
      update({ isSending: false, step: 'code_sent', cooldown: RESEND_DELAY_S, success }),
    notSent: (error: string) => update({ isSending: false, error }),
    beginVerify: () => update({ step: 'verifying', error: '' }),
    verified: (success: string) => update({ step: 'idle', code: '', success }),
    notVerified: (error: string) => update({ step: 'code_sent', error }),
  };
}
