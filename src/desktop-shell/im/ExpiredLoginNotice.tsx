import { useEffect, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { NoticeBar } from '../NoticeBar.tsx';
import { isLoginUseless } from './bots.ts';

/** Who writes from the phone gets no answer, and nobody looks into the settings for the reason. */
export function ExpiredLoginNotice() {
  const t = useT();
  const [isShown, setIsShown] = useState(false);
  useEffect(
    // The bot connects once this page is there.
    () => desktopAPI()?.wechat?.onStatus?.((status) => setIsShown(isLoginUseless(status))),
    [],
  );
  const isInSettings = useUIStore((state) => state.settingsOpen);
  if (!isShown || isInSettings) return null;
  return (
    <NoticeBar
      action={t('im.scanAgain')}
      onAction={() => useUIStore.getState().openImConfig('wechat')}
    >
      <p className="min-w-0 flex-1 select-text">{t('im.loginExpiredNotice')}</p>
    </NoticeBar>
  );
}
