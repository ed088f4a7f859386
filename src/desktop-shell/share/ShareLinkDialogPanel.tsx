import { Button, cx } from '@kivostrell/ui';
import { Link } from 'lucide-react';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';
import { ErrorNote } from './ErrorNote.tsx';
import { ShareLinks } from './ShareLinks.tsx';
import { canBeShared } from './share-rules.ts';
import { useShareLink } from './use-share-link.ts';
import { VisitorLimits } from './VisitorLimits.tsx';

export function ShareLinkDialogPanel({ app }: { app: KivoAppEntry }) {
  const t = useT();
  const share = useShareLink(appIdOf(app));
  const { status, registration, isOnline, busy } = share;
  if (status?.unavailable === 'no-relay') return <NoRelayHelp />;
  if (status?.unavailable) return <p>{t(`share.${status.unavailable}`)}</p>;
  if (!canBeShared(app)) return <p>{t('share.onlyHere')}</p>;

  const isBlocked = !registration && !isOnline;
  const idleText = t(isBlocked ? 'share.offline' : busy ? 'share.busy' : 'share.off');
  const action = t(registration ? 'share.stop' : 'share.enable');
  return (
    <>
      <p className="flex items-center gap-2">
        <Link className="text-accent-text" />
        {t(registration ? 'share.copy' : 'share.intro')}
      </p>
      <VisitorLimits app={app} />
      <ShareLinks link={registration?.link} />
      <div className="flex items-center gap-3 rounded-xl border border-line bg-card p-3">
        <p role="status" className={cx('flex-1 text-xs', isBlocked && 'text-muted')}>
          {registration ? t('share.on') : idleText}
        </p>
        <Button
          tone={registration ? 'danger' : 'primary'}
          title={isBlocked ? idleText : action}
          disabled={isBlocked}
          isBusy={busy}
          onClick={() => (registration ? share.disableShare() : share.enableShare())}
        >
          {busy ? t('share.busy') : action}
        </Button>
      </div>
      <ErrorNote error={share.error} />
      {!registration && <p className="text-xs text-muted">{t('share.defaults')}</p>}
    </>
  );
}

function NoRelayHelp() {
  const t = useT();
  const code = 'rounded-lg border border-line bg-field px-2.5 py-2 font-mono text-xs select-all';
  return (
    <>
      <h3 className="font-semibold">{t('share.noRelay')}</h3>
      <p className="text-muted">{t('share.noRelayHelp')}</p>
      <code className={code}>npm run services</code>
      <code className={code}>KIVOSTRELL_SHARE_TUNNEL_URL</code>
      <p className="text-muted">{t('share.noRelayHosting')}</p>
    </>
  );
}
