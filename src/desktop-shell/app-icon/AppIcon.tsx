import { cx } from '@kivostrell/ui';
import { memo, useId, useLayoutEffect, useRef } from 'react';
import { isText } from '../../../contracts/records.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { prepareGlyph } from './glyph.ts';
import { fallbackAppIconColor, gradientOf } from './icon-color.ts';
import { sanitizeSvg } from './sanitize-svg.ts';

interface AppIconProps {
  color: string | undefined;
  /** Untrusted markup from the app's manifest. */
  iconSvg?: string | null;
  /** Its first letter stands in for a missing glyph. */
  name?: string;
  size?: number;
  className?: string;
}

/** An app's tile: a gradient of its colour under its glyph in white. Decorative. */
export const AppIcon = memo(function AppIcon(props: AppIconProps) {
  const { color, iconSvg, name = '', size = 32, className } = props;
  const gradientId = `appicon-grad-${useId()}`;
  const [light, dark] = gradientOf(color);
  return (
    <svg
      width={size}
      height={size}
      viewBox={`0 0 ${size} ${size}`}
      aria-hidden="true"
      className={cx('shrink-0', className)}
    >
      <linearGradient id={gradientId} x1="0" y1="0" x2="1" y2="1">
        <stop offset="0" stopColor={light} />
        <stop offset="1" stopColor={dark} />
      </linearGradient>
      <rect width={size} height={size} rx={Math.round(size / 4)} fill={`url(#${gradientId})`} />
      {isText(iconSvg) && hasShape.test(iconSvg) ? (
        <Glyph iconSvg={iconSvg} tileSize={size} />
      ) : (
        <text
          x="50%"
          y="50%"
          dy="0.36em"
          textAnchor="middle"
          fontSize={size * 0.54}
          className="fill-white font-semibold select-none"
        >
          {Array.from(name.trim())[0]?.toUpperCase()}
        </text>
      )}
    </svg>
  );
});

/** A new app's icon file holds only a comment until somebody has drawn one. */
const hasShape = /<\w/;

/** Use as `<AppIcon {...iconOf(app)} />`. The icon is the same in every language. */
export function iconOf(app: KivoAppEntry): Pick<AppIconProps, 'color' | 'iconSvg' | 'name'> {
  const { color, icon_svg } = app.package.manifest;
  const name = appNameOf(app, 'en');
  return {
    color: color || fallbackAppIconColor(`${appIdOf(app)}:${name}`),
    iconSvg: icon_svg,
    name,
  };
}

function Glyph({ iconSvg, tileSize }: { iconSvg: string; tileSize: number }) {
  const element = useRef<SVGSVGElement>(null);
  const idPrefix = useId();
  useLayoutEffect(() => {
    const { markup, viewBox } = prepareGlyph(iconSvg);
    element.current?.setAttribute('viewBox', viewBox);
    element.current?.replaceChildren(sanitizeSvg(markup, idPrefix));
  }, [iconSvg, idPrefix]);
  const size = Math.round(tileSize * 0.75);
  const offset = (tileSize - size) / 2;
  return <svg ref={element} x={offset} y={offset} width={size} height={size} aria-hidden="true" />;
}
