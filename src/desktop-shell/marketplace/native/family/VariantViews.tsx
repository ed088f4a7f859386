// The list and the grid of a family's variants.
import { Button, cx } from '@kivostrell/ui';
import type { MarketVariant } from '../../../../../contracts/marketplace/records.ts';
import type { FamilyDetail } from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { useUIStore } from '../../../../store/ui/ui-store.ts';
import { AppIcon } from '../../../app-icon/AppIcon.tsx';
import { formatDate } from '../format.ts';
import { CARD, Card } from '../layout.tsx';
import { isRoot, nameOf, releasesOf, sortVariants, variantSummary } from './family-facts.ts';

export interface VariantViewProps {
  detail: FamilyDetail;
  activeVariantId: string | undefined;
  onSelect(variantId: string): void;
}

export function VariantListView(props: VariantViewProps) {
  const t = useT();
  return (
    <Card className="divide-y divide-line">
      {useVariants(props).map(({ variant, button, version, summary, count, date }) => (
        <Button
          key={variant.variant_id}
          {...button}
          className="flex w-full items-center gap-3.5 px-4 py-3 text-left -outline-offset-4 not-aria-pressed:hover:bg-primary/2.5 aria-pressed:bg-(--market-blue)/7"
        >
          <VariantIcon detail={props.detail} variant={variant} size={42} />
          <span className="flex min-w-0 flex-1 flex-col">
            <span className="flex items-center gap-2">
              <span className="truncate font-semibold">{nameOf(variant)}</span>
              {button['aria-pressed'] && (
                <span className="size-1.5 shrink-0 rounded-full bg-(--market-blue)" />
              )}
              {version && <span className="ml-auto font-mono text-xs text-muted">v{version}</span>}
            </span>
            <span className="truncate text-[13px] text-muted">{summary}</span>
            <span className="text-xs text-muted">
              {count}
              {date && ` · ${t('marketBrowse.updated', { date })}`}
            </span>
          </span>
        </Button>
      ))}
    </Card>
  );
}

export function VariantGridView(props: VariantViewProps) {
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(240px,1fr))] gap-3">
      {useVariants(props).map(({ variant, button, version, summary, count, date }) => (
        <Button
          key={variant.variant_id}
          {...button}
          className={cx(
            CARD,
            'flex min-h-35 flex-col gap-2.5 p-4 text-left motion-safe:transition',
            'not-aria-pressed:hover:-translate-y-px not-aria-pressed:hover:shadow-raised',
            'ring-(--market-blue)/13 aria-pressed:border-(--market-blue) aria-pressed:bg-(--market-blue)/5 aria-pressed:ring-3',
          )}
        >
          <span className="flex items-center gap-3">
            <VariantIcon detail={props.detail} variant={variant} size={44} />
            <span className="flex min-w-0 flex-col">
              <span className="truncate font-semibold">{nameOf(variant)}</span>
              <span className="font-mono text-xs text-muted">v{version ?? '?'}</span>
            </span>
          </span>
          <span className="line-clamp-2 text-[13px] wrap-anywhere text-muted">{summary}</span>
          <span className="mt-auto flex justify-between border-t border-line pt-2 text-xs text-muted">
            <span>{count}</span>
            <span>{date}</span>
          </span>
        </Button>
      ))}
    </div>
  );
}

function useVariants({ detail, activeVariantId, onSelect }: VariantViewProps) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  return sortVariants(detail).map((variant) => {
    const releases = releasesOf(detail, variant);
    const [latest] = releases;
    return {
      variant,
      button: {
        tone: 'plain' as const,
        'aria-pressed': variant.variant_id === activeVariantId,
        onClick: () => onSelect(variant.variant_id),
      },
      version: latest?.version,
      summary: variantSummary(detail, variant, locale),
      count: t('marketBrowse.versions', { n: releases.length }),
      date: latest && formatDate(latest.created_at, locale),
    };
  });
}

function VariantIcon(props: { detail: FamilyDetail; variant: MarketVariant; size: number }) {
  const { detail, variant, size } = props;
  const { icon_color, icon_svg, title } = detail.family;
  return (
    <span className="relative shrink-0">
      <AppIcon color={icon_color} iconSvg={icon_svg} name={title} size={size} />
      {isRoot(detail, variant) && (
        <span
          title="★"
          className="absolute -top-0.75 -right-0.75 rounded-full bg-(--market-blue) px-1 text-[9px]/4 font-bold text-on-color shadow-card"
        >
          ★
        </span>
      )}
    </span>
  );
}
