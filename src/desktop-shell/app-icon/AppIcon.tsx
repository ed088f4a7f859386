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
  size?: number;
  className?: string;
}

/** An app's tile: a gradient of its colour under its glyph in white. Decorative. */
export const AppIcon = memo(function AppIcon(props: AppIconProps) {
  const { color, iconSvg, size = 32, className } = props;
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
      {isText(iconSvg) && <Glyph iconSvg={iconSvg} tileSize={size} />}
    </svg>
  );
});

/** Use as `<AppIcon {...iconOf(app)} />`. The fallback colour is the same in every language. */
export function iconOf(app: KivoAppEntry): Pick<AppIconProps, 'color' | 'iconSvg'> {
  const { color, icon_svg } = app.package.manifest;
  return {
    color: color || fallbackAppIconColor(`${appIdOf(app)}:${appNameOf(app, 'en')}`),
    iconSvg: icon_svg,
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
