import { useEffect, useState } from 'react';
import { WECHAT_LOGIN_EXPIRED, type WechatStatus } from '../../../contracts/ipc/wechat.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { NoticeBar } from '../NoticeBar.tsx';

/** Who writes from the phone gets no answer, and nobody looks into the settings for the reason. */
export function ExpiredLoginNotice() {
  const t = useT();
  const [isExpired, setIsExpired] = useState(false);
  useEffect(() => {
    const show = (status: WechatStatus) =>
      setIsExpired(status.state === 'error' && status.error === WECHAT_LOGIN_EXPIRED);
    // The bot connects once this page is there.
    return desktopAPI()?.wechat?.onStatus?.(show);
  }, []);
  const isInSettings = useUIStore((state) => state.settingsOpen);
  if (!isExpired || isInSettings) return null;
  return (
    <NoticeBar
      action={t('im.scanAgain')}
      onAction={() => useUIStore.getState().openImConfig('wechat')}
    >
      <p className="min-w-0 flex-1 select-text">{t('im.loginExpiredNotice')}</p>
    </NoticeBar>
  );
}
