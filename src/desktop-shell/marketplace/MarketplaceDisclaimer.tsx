import { Button, Dialog } from '@kivostrell/ui';
import { ShieldCheck } from 'lucide-react';
import { useCallback, useState } from 'react';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import './native/styles.css';
import { MARKETPLACE_TERMS } from './terms.ts';

/** The terms count as read this close to their end. */
const END_MARGIN_PX = 60;

export function MarketplaceDisclaimer({ onDismiss }: { onDismiss(): void }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const [canAgree, setCanAgree] = useState(false);
  // Also after the window has grown: what fits entirely can no longer be scrolled.
  const enableOnceShort = useCallback((terms: HTMLElement) => {
    const observer = new ResizeObserver(() => {
      const isLaidOut = terms.clientHeight > 0;
      if (isLaidOut && terms.scrollHeight <= terms.clientHeight + END_MARGIN_PX) setCanAgree(true);
    });
    observer.observe(terms);
    return () => observer.disconnect();
  }, []);
  return (
    <Dialog
      open
      role="alertdialog"
      onClose={onDismiss}
      className="market-page max-h-[85vh] w-130"
      title={
        <span className="flex items-center gap-2">
          <ShieldCheck className="size-5 text-(--market-blue)" />
          {t('marketPage.termsTitle')}
        </span>
      }
      description={t('marketPage.termsSubtitle')}
      actions={
        <div className="flex w-full flex-col items-stretch gap-2 border-t border-line pt-3 text-center">
          {!canAgree && <p className="text-xs text-muted">{t('marketPage.scrollHint')}</p>}
          <Button
            tone={canAgree ? 'primary' : 'secondary'}
            disabled={!canAgree}
            onClick={useUIStore.getState().acceptMarketplaceDisclaimer}
          >
            {t('marketPage.agree')}
          </Button>
          <Button tone="quiet" onClick={onDismiss}>
            {t('marketPage.disagree')}
          </Button>
        </div>
      }
    >
      <section
        ref={enableOnceShort}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        tabIndex={0}
        aria-label={t('marketPage.termsTitle')}
        className="max-h-[calc(85vh-17rem)] overflow-y-auto rounded-md text-[13px] leading-relaxed whitespace-pre-line"
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          if (scrollHeight - scrollTop - clientHeight < END_MARGIN_PX) setCanAgree(true);
        }}
      >
        <p className="mb-3 text-muted">{t('marketPage.lastUpdated')}</p>
        {MARKETPLACE_TERMS[locale]}
      </section>
    </Dialog>
  );
}
