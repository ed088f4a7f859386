import { Button } from '@kivostrell/ui';
import { QrCode as QrIcon } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useT } from '../../store/translate.ts';
import type { ImKind } from '../../store/ui/navigation-slice.ts';
import { QRCodeSVG } from '../qr-code/QRCodeSVG.tsx';
import { isActive, needsLogin, useBots } from './bots.ts';
import { type QrCode, type QrFlow, type QrState, runQrLogin } from './qr-login.ts';

interface QrLoginProps<Code extends QrCode> {
  kind: ImKind;
  flow: QrFlow<Code>;
  onLoggedIn(): void;
}

export function QrLogin<Code extends QrCode>({ kind, flow, onLoggedIn }: QrLoginProps<Code>) {
  const t = useT();
  const [state, setState] = useState<QrState>({ kind: 'idle' });
  const isRunning = useBots((bots) => isActive(bots[kind].status));
  const isNeeded = useBots((bots) => needsLogin(bots[kind]));
  const latest = useRef<AbortController>(undefined);
  useEffect(() => () => latest.current?.abort(), []);

  async function begin(): Promise<void> {
    latest.current?.abort();
    latest.current = new AbortController();
    if (await runQrLogin(flow, setState, latest.current.signal)) onLoggedIn();
  }

  const code = state.kind === 'waiting' ? state.code : undefined;
  return (
    <div className="flex flex-col items-center gap-3 rounded-xl border border-line p-4 text-center">
      <p className="text-muted">{t(`im.${kind}Scan`)}</p>
      {code && (
        // Scanners need dark modules on a light ground, in either theme.
        <div className="rounded-lg bg-on-color p-4">
          <QRCodeSVG data={code.qrUrl} label={t('im.qrLabel')} size={168} foreground="#111827" />
        </div>
      )}
      {code?.userCode && <p>{t('im.qrUserCode', { code: code.userCode })}</p>}
      <div role="status" className="wrap-anywhere empty:sr-only">
        {code && <p className="text-muted">{t(code.scanned ? 'im.qrScanned' : 'im.qrWaiting')}</p>}
        {state.kind === 'success' && isRunning && (
          <p className="text-done-text">{t('im.qrSuccess')}</p>
        )}
        {state.kind === 'fail' && <p className="text-danger-text">{state.error}</p>}
      </div>
      <Button
        icon={QrIcon}
        tone={isNeeded && !code ? 'primary' : 'secondary'}
        isBusy={state.kind === 'generating'}
        onClick={begin}
      >
        {t(state.kind === 'idle' ? 'im.showQr' : 'im.newQr')}
      </Button>
    </div>
  );
}
