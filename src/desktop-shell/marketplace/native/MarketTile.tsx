import { useId, useLayoutEffect, useRef } from 'react';
import { sanitizeSvg } from '../../app-icon/sanitize-svg.ts';
import { shade, tileColor } from './tile-color.ts';

interface MarketTileProps {
  /** Untrusted markup. */
  iconSvg?: string;
  iconColor?: string;
  size?: number;
  fallbackLetter?: string;
  radius?: number;
}

/** A decorative tile for an app or, with an initial, for a person. */
export function MarketTile(props: MarketTileProps) {
  const { iconSvg = '', iconColor, size = 56, fallbackLetter = '?' } = props;
  const color = tileColor(iconColor, iconSvg, fallbackLetter);
  return (
    <span
      aria-hidden="true"
      className="grid shrink-0 place-items-center font-bold tracking-tight text-on-color shadow-card inset-shadow-2xs inset-shadow-white/30 text-shadow-xs"
      style={{
        width: size,
        height: size,
        fontSize: Math.round(size * 0.45),
        borderRadius: props.radius ?? Math.round(size * 0.22),
        background: `linear-gradient(135deg, ${shade(color, 12)}, ${color}, ${shade(color, -18)})`,
      }}
    >
      {iconSvg.trim() ? (
        <Glyph markup={iconSvg} size={size - 2 * Math.round(size * 0.2)} />
      ) : (
        ([...fallbackLetter][0]?.toUpperCase() ?? '·')
      )}
    </span>
  );
}

function Glyph({ markup, size }: { markup: string; size: number }) {
  const element = useRef<SVGSVGElement>(null);
  const idPrefix = useId();
  useLayoutEffect(() => {
    element.current?.replaceChildren(sanitizeSvg(markup, idPrefix));
  }, [markup, idPrefix]);
  return (
    <svg
      ref={element}
      viewBox="0 0 24 24"
      width={size}
      height={size}
      fill="currentColor"
      aria-hidden="true"
    />
  );
}
