import { Button, cx, Dialog } from '@kivostrell/ui';
import { ExternalLink } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { getCapabilityTier } from '../../../contracts/capabilities/tiers.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { AppIcon, iconOf } from '../app-icon/AppIcon.tsx';
import { titleOf } from '../app-permissions/permission-rules.ts';
import { AppUpdates } from './AppUpdates.tsx';
import { readAppInfo } from './app-info.ts';

const TIER_COLORS = { prompt: 'bg-warn', bridge: 'bg-danger', auto: 'bg-done' };

/** Everything that an app says about itself: what it does, what it uses and where it comes from. */
export function KivoAppInfoPanel({ app, onClose }: { app: KivoAppEntry; onClose(): void }) {
  const t = useT();
  const content = useRef<HTMLDivElement>(null);
  const locale = useUIStore((state) => state.locale);
  const { name, version, author, description, summary, highlights, capabilities, links, origin } =
    readAppInfo(app, locale);
  return (
    <Dialog
      open
      className="w-md"
      closeLabel={t('shell.close')}
      onClose={onClose}
      initialFocus={content}
      title={
        <span className="flex items-center gap-3">
          <AppIcon {...iconOf(app)} size={42} />
          <span className="min-w-0">
            {name}
            <span className="block text-xs font-normal text-muted">
              {[`v${version}`, author].filter(Boolean).join(' · ')}
            </span>
          </span>
        </span>
      }
    >
      <div ref={content} tabIndex={-1} className="flex flex-col gap-4 outline-none wrap-anywhere">
        <AppUpdates appId={appIdOf(app)} />
        {description && <p>{description}</p>}
        {summary && summary !== description && <p className="text-muted">{summary}</p>}
        {highlights.length > 0 && (
          <Section title={t('appInfo.highlights')}>
            <ul className="list-disc pl-4">
              {highlights.map((highlight) => (
                <li key={highlight}>{highlight}</li>
              ))}
            </ul>
          </Section>
        )}
        {capabilities.length > 0 && (
          <Section title={t('appInfo.capabilities')}>
            {capabilities.map((capability) => (
              <Capability key={capability} name={capability} label={titleOf(capability, locale)} />
            ))}
          </Section>
        )}
        {links.length > 0 && (
          <Section title={t('appInfo.links')}>
            {links.map(({ kind, url }) => (
              <LinkButton key={kind} label={t(`appInfo.${kind}`)} url={url} />
            ))}
          </Section>
        )}
        {origin && (
          <Section title={t(`appInfo.${origin.relation}`)}>
            {origin.url ? <LinkButton label={origin.name} url={origin.url} /> : origin.name}
          </Section>
        )}
      </div>
    </Dialog>
  );
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className="mb-1.5 text-xs font-medium text-muted">{title}</h3>
    <div className="flex flex-wrap gap-1.5">{children}</div>
  </section>
);

function Capability({ name, label }: { name: string; label: string }) {
  const t = useT();
  const tier = getCapabilityTier(name) ?? 'auto';
  const tierName = t(`appPermissions.${tier}`);
  return (
    <span
      title={tierName}
      className="flex items-center gap-1.5 rounded-full border border-line px-2.5 py-0.5 text-xs"
    >
      <span
        role="img"
        aria-label={tierName}
        className={cx('size-1.5 shrink-0 rounded-full', TIER_COLORS[tier])}
      />
      {label}
    </span>
  );
}

const LinkButton = ({ label, url }: { label: string; url: string }) => (
  <Button
    size="sm"
    icon={ExternalLink}
    title={url}
    className="max-w-full"
    onClick={() => desktopAPI()?.openExternal?.(url)}
  >
    {label}
  </Button>
);
