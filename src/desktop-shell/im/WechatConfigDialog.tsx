import { Button } from '@kivostrell/ui';
import { desktopAPI } from '../../desktop-api.ts';
import { t as translate, useT } from '../../store/translate.ts';
import { BotDialog } from './BotDialog.tsx';
import { needsLogin, refreshAccount, succeed, useBots } from './bots.ts';
import { QrLogin } from './QrLogin.tsx';
import type { QrCode, QrFlow } from './qr-login.ts';
import { useAction } from './use-action.ts';

const api = () => desktopAPI()?.wechat;
const start = () => succeed(api()?.start?.());

const flow: QrFlow<QrCode & { sessionKey: string }> = {
  begin: () => succeed(api()?.qrBegin?.()),
  async poll(code) {
    const reply = await api()?.qrPoll?.({ sessionKey: code.sessionKey });
    if (reply?.status === 'expired') throw new Error(translate('im.qrExpired'));
    if (!reply?.ok) throw new Error(reply?.error || 'QR login failed');
    if (reply.status === 'pending') {
      return { ...code, scanned: code.scanned || reply.scanned, intervalSec: reply.intervalSec };
    }
    await refreshAccount('wechat');
    return undefined;
  },
};

async function logOut(): Promise<void> {
  await succeed(api()?.stop?.());
  await succeed(api()?.credentialDelete?.());
  await refreshAccount('wechat');
}

export default function WechatConfigDialog({ onClose }: { onClose(): void }) {
  const t = useT();
  const action = useAction();
  const hasLogin = useBots((bots) => !!bots.wechat.account);
  const canStart = useBots((bots) => !needsLogin(bots.wechat));
  const logOutButton = hasLogin && (
    <Button tone="quiet" onClick={() => action.run('logOut', logOut)}>
      {t('im.logOut')}
    </Button>
  );
  return (
    <BotDialog
      kind="wechat"
      action={action}
      canStart={canStart}
      start={start}
      onClose={onClose}
      extraButton={logOutButton}
    >
      <QrLogin kind="wechat" flow={flow} onLoggedIn={() => action.run('start', start)} />
    </BotDialog>
  );
}
