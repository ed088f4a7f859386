// The course of a login by QR code, for both bots.
import { t } from '../../store/translate.ts';
import { describeFailure } from './describe-failure.ts';

export interface QrCode {
  qrUrl: string;
  userCode?: string;
  scanned?: boolean;
  intervalSec: number;
  expiresAt: number;
}

export type QrState =
  | { kind: 'idle' | 'generating' | 'success' }
  | { kind: 'waiting'; code: QrCode }
  | { kind: 'fail'; error: string };

/** Both steps throw to fail the login. */
export interface QrFlow<Code extends QrCode> {
  begin(): Promise<Code>;
  /** Resolves to the code while it is pending, and to undefined once the login is stored. */
  poll(code: Code, signal: AbortSignal): Promise<Code | undefined>;
}

/** Resolves to true after a login. Once the signal has aborted, it shows and asks nothing more. */
export async function runQrLogin<Code extends QrCode>(
  flow: QrFlow<Code>,
  onState: (state: QrState) => void,
  signal: AbortSignal,
): Promise<boolean> {
  const show = (state: QrState) => signal.aborted || onState(state);
  show({ kind: 'generating' });
  try {
    let code: Code | undefined = await flow.begin();
    while (code) {
      if (Date.now() > code.expiresAt) throw new Error(t('im.qrExpired'));
      show({ kind: 'waiting', code });
      const delayMs = Math.max(code.intervalSec, 1) * 1000;
      await new Promise((resolve) => setTimeout(resolve, delayMs));
      signal.throwIfAborted();
      code = await flow.poll(code, signal);
    }
    show({ kind: 'success' });
    return !signal.aborted;
  } catch (error) {
    show({ kind: 'fail', error: describeFailure(error) });
    return false;
  }
}
