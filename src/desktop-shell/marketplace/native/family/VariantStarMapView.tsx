import { cx } from '@kivostrell/ui';
import type { MarketVariant } from '../../../../../contracts/marketplace/records.ts';
import { useT } from '../../../../store/translate.ts';
import { Card } from '../layout.tsx';
import { isRoot, nameOf, placeStars, releasesOf, STAR_MAP } from './family-facts.ts';
import type { VariantViewProps } from './VariantViews.tsx';

const { side, center, radius } = STAR_MAP;

export function VariantStarMapView(props: VariantViewProps) {
  const { detail } = props;
  const t = useT();
  const stars = placeStars(detail);
  const root = detail.variants.find((variant) => isRoot(detail, variant));
  return (
    <Card>
      <svg
        viewBox={`0 0 ${side} ${side}`}
        width={side}
        aria-label={t('marketBrowse.star')}
        textAnchor="middle"
        className="mx-auto max-w-full"
      >
        <g fill="none" className="stroke-primary/12">
          <circle cx={center} cy={center} r={radius} strokeDasharray="3 4" opacity={0.5} />
          {stars.map(
            ({ variant, at, from }) =>
              from && (
                <line
                  key={variant.variant_id}
                  x1={from.x}
                  y1={from.y}
                  x2={at.x}
                  y2={at.y}
                  strokeWidth={1.5}
                />
              ),
          )}
        </g>
        {root && <StarNode {...props} variant={root} x={center} y={center} />}
        {stars.map(({ variant, at }) => (
          <StarNode key={variant.variant_id} {...props} variant={variant} {...at} />
        ))}
        <text x={center} y={center + 80} fontSize={10} className="fill-muted font-mono">
          DNA · {detail.family.dna_id.slice(0, 8)}
        </text>
      </svg>
    </Card>
  );
}

function StarNode(props: VariantViewProps & { variant: MarketVariant; x: number; y: number }) {
  const { detail, variant, x, y } = props;
  const t = useT();
  const isOrigin = isRoot(detail, variant);
  const isSelected = variant.variant_id === props.activeVariantId;
  const version = isOrigin ? undefined : releasesOf(detail, variant)[0]?.version;
  const r = isOrigin ? 36 : 28;
  const select = () => props.onSelect(variant.variant_id);
  return (
    // biome-ignore lint/a11y/useSemanticElements: SVG has no button element
    <g
      role="button"
      tabIndex={0}
      aria-pressed={isSelected}
      transform={`translate(${x} ${y})`}
      className="cursor-pointer"
      onClick={select}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return;
        event.preventDefault();
        select();
      }}
    >
      {isSelected && (
        <circle
          r={r + 6}
          fill="none"
          strokeWidth={2}
          opacity={0.45}
          className="stroke-(--market-blue)"
        />
      )}
      <circle
        r={r}
        strokeWidth={isSelected ? 2 : 1}
        className={cx(
          'drop-shadow-[0_2px_4px_rgb(0_0_0/0.18)]',
          isOrigin ? 'fill-(--market-blue)' : 'fill-[light-dark(#fff,#2c2c2e)]',
          isSelected ? 'stroke-(--market-blue)' : 'stroke-primary/18',
        )}
      />
      {isOrigin && (
        <text y={-r - 10} fontSize={9.5} className="fill-muted">
          {t('marketBrowse.origin')}
        </text>
      )}
      <text
        y={version ? -2 : 4}
        fontSize={11}
        fontWeight={600}
        className={isOrigin ? 'fill-on-color' : 'fill-primary'}
      >
        {nameOf(variant)}
      </text>
      {version && (
        <text y={11} fontSize={9.5} className="fill-muted font-mono">
          v{version}
        </text>
      )}
    </g>
  );
}
