import { cx, TabPanel, Tabs } from '@kivostrell/ui';
import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { NOT_OWN_APP } from '../../../../contracts/marketplace/records.ts';
import { appIdOf, appNameOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import {
  refreshConfig,
  refreshPublisherReleases,
  useMarketplaceStore,
} from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { Card, EmptyCard, Page, PageHeader, Pill, Section } from './layout.tsx';
import type { AppCardProps } from './publish/card-parts.tsx';
import { PublishedCard } from './publish/PublishedCard.tsx';
import { PublishRow } from './publish/PublishRow.tsx';
import { ownReleaseOf, reviewStateOf } from './publish/publish-rules.ts';
import { type PublishTab, publishSession as session } from './publish/publish-session.ts';
import { ServiceNotice } from './ServiceNotice.tsx';

interface MarketplacePublishViewProps {
  onGoToSettings?(): void;
}

export function MarketplacePublishView({ onGoToSettings }: MarketplacePublishViewProps) {
  const t = useT();
  const hasService = useMarketplaceStore((state) => state.config?.base_url !== '');
  const releases = useMarketplaceStore((state) => state.publisherReleases);
  const allApps = useAppStore((state) => state.apps);
  const apps = useMemo(() => allApps.filter(({ status }) => status === 'active'), [allApps]);
  const { apps: states, tab } = useStore(session.state);
  useEffect(() => void Promise.all([refreshConfig(), refreshPublisherReleases()]), []);
  useEffect(() => void session.check(apps.map(appIdOf)), [apps]);
  useEffect(() => () => session.leave(), []);
  if (!hasService) return <ServiceNotice error="" onRetry={refreshPublisherReleases} />;

  const cards = apps.flatMap((app): AppCardProps[] => {
    const state = states.get(appIdOf(app));
    const release = ownReleaseOf(releases, appIdOf(app));
    return state ? [{ app, state, release, session, onGoToSettings }] : [];
  });
  const { unpublished = [], published = [], unsupported = [] } = Object.groupBy(cards, groupOf);
  const isChecking = cards.length < apps.length;
  const tabOf = (value: PublishTab, count: number) => ({
    value,
    label: <TabLabel label={t(`marketPublish.${value}`)} count={count} isActive={tab === value} />,
  });
  const nothingLeft = published.length > 0 ? 'allPublished' : 'noLocalApps';
  return (
    <Page isNarrow>
      <PageHeader
        eyebrow={t('marketPublish.publishToMarket')}
        title={t('marketPublish.yourLocalApps')}
      />
      <SignInNotice onGoToSettings={onGoToSettings} />
      <Tabs
        look="underline"
        label={t('marketPublish.yourLocalApps')}
        tabs={[tabOf('unpublished', unpublished.length), tabOf('published', published.length)]}
        value={tab}
        onChange={(tab) => session.state.setState({ tab })}
      >
        <TabPanel value="unpublished" tabIndex={-1} className="pt-4 outline-none">
          <CardList
            cards={unpublished}
            Item={PublishRow}
            emptyText={t(`marketPublish.${isChecking ? 'checking' : nothingLeft}`)}
          />
        </TabPanel>
        <TabPanel value="published" tabIndex={-1} className="pt-4 outline-none">
          <CardList
            cards={published}
            Item={PublishedCard}
            emptyText={t(`marketPublish.${isChecking ? 'checking' : 'noPublished'}`)}
          />
        </TabPanel>
      </Tabs>
      {unsupported.length > 0 && <UnsupportedApps cards={unsupported} />}
    </Page>
  );
}

/** A rejected app is back among those to publish. */
function groupOf({ state, release }: AppCardProps): PublishTab | 'unsupported' {
  if (reviewStateOf(release?.review_status) === 'reviewRejected') return 'unpublished';
  if (state.record || (release && state.canPublish)) return 'published';
  return state.canPublish ? 'unpublished' : 'unsupported';
}

function CardList(props: { cards: AppCardProps[]; Item: typeof PublishRow; emptyText: string }) {
  const { cards, Item, emptyText } = props;
  if (cards.length === 0) return <EmptyCard message={emptyText} />;
  return (
    <ul className="flex flex-col gap-3">
      {cards.map((card) => (
        <Item key={appIdOf(card.app)} {...card} />
      ))}
    </ul>
  );
}

function TabLabel({ label, count, isActive }: { label: string; count: number; isActive: boolean }) {
  return (
    <>
      <span className={cx(isActive && 'font-semibold text-accent-text')}>{label}</span>
      {count > 0 && (
        <span
          className={cx(
            'rounded-full px-1.5 text-[11px]',
            isActive ? 'bg-(--market-blue)/12 text-accent-text' : 'bg-hover',
          )}
        >
          {count}
        </span>
      )}
    </>
  );
}

function SignInNotice({ onGoToSettings }: MarketplacePublishViewProps) {
  const t = useT();
  const problem = useMarketplaceStore(({ config, isSessionExpired }) => {
    if (config?.authenticated === false) return 'bindEmail';
    return config && isSessionExpired ? 'tokenExpired' : undefined;
  });
  if (!problem) return null;
  return (
    <div className="flex items-center gap-4 rounded-2xl bg-warn/12 px-5 py-3.5">
      <div className="flex-1">
        <p className="font-semibold text-warn-text">{t(`marketPublish.${problem}Title`)}</p>
        <p className="text-[13px]">{t(`marketPublish.${problem}Desc`)}</p>
      </div>
      {onGoToSettings && <Pill onClick={onGoToSettings}>{t('marketPublish.goToSettings')}</Pill>}
    </div>
  );
}

function UnsupportedApps({ cards }: { cards: AppCardProps[] }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  return (
    <Section label={t('marketPublish.unsupported')}>
      <Card>
        <ul className="divide-y divide-line text-[13px]">
          {cards.map(({ app, state }) => (
            <li key={appIdOf(app)} className="flex justify-between gap-6 px-5 py-2.5">
              <span className="max-w-1/2 shrink-0 truncate font-semibold">
                · {appNameOf(app, locale)}
              </span>
              <span className="text-right text-muted">
                {state.reason === NOT_OWN_APP
                  ? t('marketPublish.notOwnApp')
                  : (state.reason ?? t('marketPublish.unknownReason'))}
              </span>
            </li>
          ))}
        </ul>
      </Card>
    </Section>
  );
}
