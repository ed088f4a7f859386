import { Button, cx } from '@kivostrell/ui';
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { joinMarketplaceUrl } from '../../../../../contracts/marketplace/marketplace-url.ts';
import { isReleaseAvailable, useMarketplaceStore } from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { Card } from '../layout.tsx';

/** Runs a release from the service, in a frame that may do nothing but run scripts. */
export function AppPreview({ releaseId }: { releaseId: string }) {
  const t = useT();
  const baseUrl = useMarketplaceStore((state) => state.config?.base_url);
  const [isExpanded, setIsExpanded] = useState(false);
  if (!baseUrl) return null;
  const path = `/api/marketplace/releases/${encodeURIComponent(releaseId)}/preview`;
  return (
    <Card>
      <Button
        tone="plain"
        aria-expanded={isExpanded}
        className="flex w-full items-center justify-between rounded-2xl px-4 py-3 font-semibold -outline-offset-4"
        onClick={() => setIsExpanded(!isExpanded)}
      >
        {t('marketBrowse.preview')}
        <ChevronDown
          className={cx('text-muted motion-safe:transition', isExpanded && 'rotate-180')}
        />
      </Button>
      {isExpanded && (
        <PreviewFrame
          key={releaseId}
          releaseId={releaseId}
          url={joinMarketplaceUrl(baseUrl, path)}
        />
      )}
    </Card>
  );
}

function PreviewFrame({ releaseId, url }: { releaseId: string; url: string }) {
  const t = useT();
  const [state, setState] = useState<'loading' | 'loaded' | 'failed'>('loading');
  // A frame fires `load` for the browser's error page too, so the service is asked as well.
  const confirm = async () => setState((await isReleaseAvailable(releaseId)) ? 'loaded' : 'failed');
  return (
    <div className="relative h-120 border-t border-line">
      <iframe
        src={url}
        title={t('marketBrowse.previewFrame')}
        sandbox="allow-scripts"
        referrerPolicy="no-referrer"
        className={cx(
          'size-full bg-white motion-safe:transition-opacity',
          state !== 'loaded' && 'invisible opacity-0',
        )}
        onLoad={confirm}
      />
      {state !== 'loaded' && (
        <p role="status" className="absolute inset-0 grid place-items-center text-muted">
          {t(state === 'failed' ? 'marketBrowse.previewFailed' : 'marketBrowse.previewLoading')}
        </p>
      )}
    </div>
  );
}
