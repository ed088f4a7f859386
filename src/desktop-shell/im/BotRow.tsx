import { Globe, MessageCircle } from 'lucide-react';
import { lazy, Suspense, useEffect, useState } from 'react';
import { useT } from '../../store/translate.ts';
import type { ImKind } from '../../store/ui/navigation-slice.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { SettingsRow } from '../settings/SettingsRow.tsx';
import { BotStatusBadge } from './BotStatusBadge.tsx';
import { useBots, watchBot } from './bots.ts';

const kinds = {
  feishu: { icon: Globe, ConfigDialog: lazy(() => import('./FeishuConfigDialog.tsx')) },
  wechat: { icon: MessageCircle, ConfigDialog: lazy(() => import('./WechatConfigDialog.tsx')) },
};

/** A bot's row in the settings. It opens the bot's dialog, also at the request of a chat tip. */
export function BotRow({ kind }: { kind: ImKind }) {
  const t = useT();
  const bot = useBots((bots) => bots[kind]);
  const isRequested = useUIStore((state) => state.pendingImConfig === kind);
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => watchBot(kind), [kind]);
  useEffect(() => {
    if (!isRequested) return;
    setIsOpen(true);
    useUIStore.getState().clearPendingImConfig();
  }, [isRequested]);

  const { icon, ConfigDialog } = kinds[kind];
  return (
    <>
      <SettingsRow
        icon={icon}
        title={t(`im.${kind}`)}
        description={t(`im.${kind}Detail`)}
        onClick={() => setIsOpen(true)}
      >
        <BotStatusBadge bot={bot} className="max-w-56 text-xs" />
      </SettingsRow>
      <Suspense>{isOpen && <ConfigDialog onClose={() => setIsOpen(false)} />}</Suspense>
    </>
  );
}
