import { cx, IconButton } from '@kivostrell/ui';
import { Check, Copy } from 'lucide-react';
import type { ShareLinkPair } from '../../../contracts/ipc/share.ts';
import { useT } from '../../store/translate.ts';
import { useCopy } from '../chat/use-copy.ts';
import { QRCodeSVG } from '../qr-code/QRCodeSVG.tsx';
import { isLoopbackLink } from './share-rules.ts';

export const COPIED_SHOWN_MS = 1_500;

/** Both links of a share and its QR code; placeholders while the app is not shared. */
export function ShareLinks({ link }: { link: ShareLinkPair | undefined }) {
  const t = useT();
  return (
    <>
      <ShareLinkReadout
        label={t('share.lan')}
        value={link?.lan && !isLoopbackLink(link.lan) ? link.lan : undefined}
        emptyText={t(link ? 'share.lanUnavailable' : 'share.off')}
      />
      <ShareLinkReadout
        label={t('share.wan')}
        value={link?.wan}
        emptyText={t(link ? 'share.unavailable' : 'share.off')}
      />
      {link?.wan && (
        <div className="flex items-center gap-4">
          {/* Dark on white in both themes: not every scanner reads an inverted code. */}
          <div className="shrink-0 rounded-xl border border-line bg-on-color p-4">
            <QRCodeSVG data={link.wan} label={t('share.qrCode')} size={116} foreground="black" />
          </div>
          <p className="text-xs text-muted">
            {t(isLoopbackLink(link.wan) ? 'share.loopbackRelay' : 'share.scan')}
          </p>
        </div>
      )}
    </>
  );
}

function ShareLinkReadout(props: { label: string; value: string | undefined; emptyText: string }) {
  const { label, value, emptyText } = props;
  const t = useT();
  const [isCopied, copy] = useCopy(COPIED_SHOWN_MS);
  return (
    <fieldset aria-label={label} className="flex min-w-0 items-center gap-2 text-xs">
      <span className="w-13 shrink-0 text-muted">{label}</span>
      <span
        title={value}
        className={cx(
          'min-w-0 flex-1 truncate rounded-lg border border-line bg-field px-2.5 py-2',
          value ? 'font-mono select-all' : 'text-muted',
        )}
      >
        {value || emptyText}
      </span>
      <IconButton
        icon={isCopied ? Check : Copy}
        label={t(isCopied ? 'share.copied' : 'share.copy')}
        disabled={!value}
        onClick={() => value && copy(value)}
      />
    </fieldset>
  );
}
