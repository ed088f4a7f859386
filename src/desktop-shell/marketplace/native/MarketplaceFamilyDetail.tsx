import { Button, Spinner, TabPanel, Tabs } from '@kivostrell/ui';
import { ChevronLeft, LayoutGrid, List, Waypoints } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { MarketRelease, MarketVariant } from '../../../../contracts/marketplace/records.ts';
import {
  type FamilyDetail,
  loadFamily,
  refreshConfig,
  useMarketplaceStore,
} from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { AppIcon } from '../../app-icon/AppIcon.tsx';
import { AppPreview } from './family/AppPreview.tsx';
import { familyStatistics, nameOf, releasesOf, sortVariants } from './family/family-facts.ts';
import { InstallControl } from './family/InstallControl.tsx';
import { VariantStarMapView } from './family/VariantStarMapView.tsx';
import { VariantGridView, VariantListView, type VariantViewProps } from './family/VariantViews.tsx';
import { formatBytes, formatDate, formatShort, translateFamily } from './format.ts';
import { Card, EmptyCard, Page, Pill } from './layout.tsx';

export function MarketplaceFamilyDetail({
  familyId,
  onBack,
}: {
  familyId: string;
  onBack(): void;
}) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const detail = useMarketplaceStore((state) => state.familyDetail);
  const error = useMarketplaceStore((state) => state.familyDetailError);
  useEffect(() => {
    void loadFamily(familyId);
    void refreshConfig();
  }, [familyId]);
  return (
    <Page>
      <Button
        tone="quiet"
        icon={ChevronLeft}
        className="-my-2 -ml-3 self-start pl-2"
        onClick={onBack}
      >
        {t('marketBrowse.back')}
      </Button>
      {error !== null ? (
        <div className="flex flex-col items-center gap-3 py-20">
          <h1 className="wrap-anywhere text-danger-text">
            {t('marketBrowse.loadFailed', { error })}
          </h1>
          <Pill tone="quiet" onClick={() => loadFamily(familyId)}>
            {t('marketBrowse.retry')}
          </Pill>
        </div>
      ) : detail?.family.family_id === familyId ? (
        <Family detail={{ ...detail, family: translateFamily(detail.family, locale) }} />
      ) : (
        <p role="status" className="flex items-center justify-center gap-2 py-20 text-muted">
          <Spinner />
          {t('marketBrowse.loading')}
        </p>
      )}
    </Page>
  );
}

function Family({ detail }: { detail: FamilyDetail }) {
  const t = useT();
  const { family, variants } = detail;
  const [selectedId, setSelectedId] = useState<string>();
  const variant = variants.find((one) => one.variant_id === selectedId) ?? sortVariants(detail)[0];
  const latest = variant && releasesOf(detail, variant)[0];
  return (
    <>
      <div className="flex flex-wrap items-start gap-5">
        <AppIcon
          color={family.icon_color}
          iconSvg={family.icon_svg}
          name={family.title}
          size={96}
        />
        <div className="flex min-w-48 flex-1 flex-col gap-1 wrap-anywhere">
          <h1 className="text-2xl font-bold tracking-tight">{family.title}</h1>
          <p className="text-[13px] text-muted">
            {t('marketBrowse.publishedBy', { name: family.created_by_name || family.created_by })}
            {variants.length > 1 &&
              ` · ${t('marketBrowse.branchesAvailable', { n: variants.length })}`}
          </p>
          <p className="mt-1 whitespace-pre-line">{family.description}</p>
        </div>
        {latest && (
          <InstallControl
            key={latest.release_id}
            familyId={family.family_id}
            variantId={variant.variant_id}
            release={latest}
            caption={`v${latest.version} · ${nameOf(variant)}`}
          />
        )}
      </div>
      <Statistics detail={detail} release={latest} />
      {latest && <AppPreview releaseId={latest.release_id} />}
      <FamilyTree detail={detail} activeVariantId={variant?.variant_id} onSelect={setSelectedId} />
      {variant && <VersionHistory detail={detail} variant={variant} />}
    </>
  );
}

/** The permissions are those of the release that the main button installs. */
function Statistics({ detail, release }: { detail: FamilyDetail; release?: MarketRelease }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const { versions, authors, firstRelease, lastUpdate, averageSize } = familyStatistics(detail);
  const permissions = release?.capability_summary;
  const cells = [
    ['statVersions', versions],
    ['statBranches', detail.variants.length],
    ['statAuthors', authors],
    ['statFirstRelease', firstRelease && formatShort(firstRelease, locale)],
    ['statLastUpdated', lastUpdate && formatShort(lastUpdate, locale)],
    [
      'statPermissions',
      permissions && t('marketBrowse.permissionCount', { n: permissions.length }),
    ],
    ['statAverageSize', averageSize && formatBytes(averageSize)],
  ] as const;
  return (
    <dl className="flex flex-wrap gap-y-3 divide-x divide-line border-y border-line py-3.5">
      {cells.map(([label, value]) => (
        <div key={label} className="flex-1 px-3 text-center whitespace-nowrap">
          <dt className="text-[11px] tracking-wide text-muted uppercase">
            {t(`marketBrowse.${label}`)}
          </dt>
          <dd
            className="text-base font-semibold"
            title={label === 'statPermissions' ? permissions?.join(', ') : undefined}
          >
            {value ?? '—'}
          </dd>
        </div>
      ))}
    </dl>
  );
}

const TREE_MODES = [
  { mode: 'list', Icon: List, View: VariantListView },
  { mode: 'star', Icon: Waypoints, View: VariantStarMapView },
  { mode: 'grid', Icon: LayoutGrid, View: VariantGridView },
] as const;
type TreeMode = (typeof TREE_MODES)[number]['mode'];

function FamilyTree(props: VariantViewProps) {
  const t = useT();
  const [mode, setMode] = useState<TreeMode>('list');
  const tabs = TREE_MODES.map(({ mode, Icon }) => ({
    value: mode,
    label: (
      <>
        <Icon className="size-3.5" />
        {t(`marketBrowse.${mode}`)}
      </>
    ),
  }));
  return (
    <div className="grid grid-cols-[1fr_auto] items-end gap-x-6 gap-y-3">
      <div>
        <h2 className="text-lg font-semibold">{t('marketBrowse.familyTree')}</h2>
        <p className="text-[13px] text-muted">{t('marketBrowse.familyTreeHint')}</p>
      </div>
      <Tabs<TreeMode>
        label={t('marketBrowse.familyTree')}
        tabs={tabs}
        value={mode}
        onChange={setMode}
        className="contents"
        listClassName="text-xs whitespace-nowrap"
      >
        {TREE_MODES.map(({ mode, View }) => (
          <TabPanel
            key={mode}
            value={mode}
            tabIndex={-1}
            className="col-span-full min-w-0 outline-none"
          >
            <View {...props} />
          </TabPanel>
        ))}
      </Tabs>
    </div>
  );
}

function VersionHistory({ detail, variant }: { detail: FamilyDetail; variant: MarketVariant }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const releases = releasesOf(detail, variant);
  return (
    <div className="flex flex-col gap-3">
      <h2 className="truncate text-lg font-semibold">
        {t('marketBrowse.versionHistory')}
        <span className="text-sm font-normal text-muted"> · {nameOf(variant)}</span>
      </h2>
      {releases.length === 0 ? (
        <EmptyCard message={t('marketBrowse.noVersions')} />
      ) : (
        <Card>
          <ul className="divide-y divide-line">
            {releases.map((release, index) => (
              <li key={release.release_id} className="flex items-start gap-4 px-4 py-3">
                <div className="min-w-0 flex-1 wrap-anywhere">
                  <p className="flex min-h-6.5 flex-wrap items-center gap-x-2">
                    <span className="font-mono font-semibold">v{release.version}</span>
                    {index === 0 && (
                      <span className="rounded-full bg-accent px-2 text-[11px]/4.5 font-semibold text-on-accent">
                        {t('marketBrowse.latest')}
                      </span>
                    )}
                    <span className="text-xs text-muted">
                      {formatDate(release.created_at, locale)}
                    </span>
                  </p>
                  <p className="text-[13px] whitespace-pre-line text-muted">{release.changelog}</p>
                </div>
                <InstallControl
                  isCompact
                  familyId={detail.family.family_id}
                  variantId={variant.variant_id}
                  release={release}
                />
              </li>
            ))}
          </ul>
        </Card>
      )}
    </div>
  );
}
