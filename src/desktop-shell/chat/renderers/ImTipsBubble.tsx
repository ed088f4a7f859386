import { Button, cx } from '@kivostrell/ui';
import { Globe, MessageCircle } from 'lucide-react';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import type { CardProps } from '../cards.ts';

const tiles = {
  feishu: { Icon: Globe, colors: 'bg-running/15 text-running' },
  wechat: { Icon: MessageCircle, colors: 'bg-done/15 text-done-text' },
};

/** Invites the user to connect a bot. */
export default function ImTipsBubble({ data }: CardProps) {
  const t = useT();
  const kind = data === 'wechat' ? 'wechat' : 'feishu';
  const { Icon, colors } = tiles[kind];
  return (
    <div className="notice-card" data-tone="neutral">
      <p className="notice-title">
        <span className={cx('grid size-7 place-items-center rounded-lg', colors)}>
          <Icon />
        </span>
        {t(`im.${kind}TipTitle`)}
      </p>
      <p>{t(`im.${kind}TipText`)}</p>
      <Button tone="primary" onClick={() => useUIStore.getState().openImConfig(kind)}>
        {t('im.connectNow')}
      </Button>
    </div>
  );
}
