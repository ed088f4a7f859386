import { Button, cx, Input } from '@kivostrell/ui';
import { useState } from 'react';
import type { MarketListing } from '../../../../contracts/marketplace/records.ts';
import { refreshListings, useMarketplaceStore } from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { AppIcon } from '../../app-icon/AppIcon.tsx';
import { translateFamily } from './format.ts';
import { CARD, EmptyCard, Page, PageHeader, TINTED_PILL } from './layout.tsx';
import { ServiceNotice } from './ServiceNotice.tsx';

// The cells draw their dividers on the right and below; the card clips those at its edge.
const GRID = '-mr-px -mb-px grid @2xl:grid-cols-2';
const CELL = 'min-w-0 border-r border-b border-line';

export function MarketplaceListView({ onSelect }: { onSelect(familyId: string): void }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const published = useMarketplaceStore((state) => state.listings);
  const isLoading = useMarketplaceStore((state) => state.listingsLoading);
  const error = useMarketplaceStore((state) => state.listingsError);
  const [query, setQuery] = useState('');

  const listings = published.map((listing) => ({
    ...listing,
    family: translateFamily(listing.family, locale),
  }));
  if (isLoading && listings.length === 0) return <SkeletonList />;
  if (error !== null) return <ServiceNotice error={error} onRetry={refreshListings} />;
  if (listings.length === 0) {
    return (
      <Page>
        <div className="py-20 text-center">
          <PageHeader title={t('marketBrowse.emptyTitle')} subtitle={t('marketBrowse.emptyHint')} />
        </div>
      </Page>
    );
  }
  const shown = listings.filter((listing) => matches(listing, query));
  return (
    <Page>
      <div className="flex flex-wrap items-end justify-between gap-4">
        <PageHeader
          eyebrow={t('marketBrowse.featured')}
          title={t('marketBrowse.headline')}
          subtitle={t('marketBrowse.countApps', { n: listings.length })}
        />
        <Input
          type="search"
          aria-label={t('marketBrowse.search')}
          placeholder={t('marketBrowse.search')}
          className="w-56 rounded-full px-4"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      </div>
      {shown.length === 0 ? (
        <EmptyCard message={t('marketBrowse.noMatch')} />
      ) : (
        <div className={CARD}>
          <ul className={GRID}>
            {shown.map((listing) => (
              <li key={listing.family.family_id} className={CELL}>
                <ListingRow listing={listing} onClick={() => onSelect(listing.family.family_id)} />
              </li>
            ))}
          </ul>
        </div>
      )}
    </Page>
  );
}

const authorOf = ({ family, primary_variant }: MarketListing) =>
  primary_variant?.author_name || family.created_by_name || family.created_by;

function matches(listing: MarketListing, query: string): boolean {
  const { title, description = '' } = listing.family;
  const text = `${title} ${description} ${authorOf(listing)}`.toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

function ListingRow({ listing, onClick }: { listing: MarketListing; onClick(): void }) {
  const t = useT();
  const { family, latest_release: release, variant_count: n } = listing;
  const subtitle =
    family.description?.trim() ||
    release?.changelog?.trim() ||
    t('marketBrowse.publishedBy', { name: family.created_by_name || family.created_by });
  const facts = [
    `v${release?.version || '?'}`,
    authorOf(listing),
    ...(n > 1 ? [t('marketBrowse.branches', { n })] : []),
  ];
  return (
    <Button
      tone="plain"
      className="flex size-full items-center gap-4 rounded-2xl p-5 text-left -outline-offset-4 hover:rounded-none hover:bg-primary/2.5"
      onClick={onClick}
    >
      <AppIcon color={family.icon_color} iconSvg={family.icon_svg} name={family.title} size={68} />
      <span className="flex min-w-0 flex-1 flex-col gap-1">
        <span className="truncate text-[15px] font-semibold">{family.title}</span>
        <span className="line-clamp-2 min-h-[2lh] text-[13px] wrap-anywhere text-muted">
          {subtitle}
        </span>
        <span className="flex items-center gap-2.5">
          <span className={cx(TINTED_PILL, 'shrink-0 py-1 text-center')}>
            {t('marketBrowse.view')}
          </span>
          <span className="truncate text-xs text-muted">{facts.join(' · ')}</span>
        </span>
      </span>
    </Button>
  );
}

function SkeletonList() {
  const t = useT();
  return (
    <Page>
      <div role="status" aria-label={t('marketBrowse.loading')} className={CARD}>
        <div className={cx(GRID, 'motion-safe:animate-pulse')}>
          {[1, 2, 3, 4, 5, 6].map((cell) => (
            <div key={cell} className={cx(CELL, 'flex items-center gap-4 p-5')}>
              <div className="size-17 rounded-2xl bg-hover" />
              <div className="flex flex-1 flex-col gap-3">
                {['55%', '90%', '60%'].map((width) => (
                  <div key={width} className="h-2.75 rounded-full bg-hover" style={{ width }} />
                ))}
              </div>
            </div>
          ))}
        </div>
      </div>
    </Page>
  );
}
