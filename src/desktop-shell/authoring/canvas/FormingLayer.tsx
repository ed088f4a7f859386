import { type CSSProperties, useMemo } from 'react';
import { accentRgb, THEME_ACCENT } from '../../../../contracts/theme/colors.ts';
import { glow } from './InceptionLayer.tsx';
import { renderSkeletonDetail, white } from './skeleton-detail.tsx';
import {
  autoConnect,
  CANVAS_H,
  CANVAS_W,
  clamp,
  type SkeletonBlock,
  sanitizeBlocks,
} from './sketch-layout.ts';

const PADDING_PX = 24;

const PARTICLES = Array.from({ length: 6 }, (_, i) => {
  const size = 3 + 2.5 * (i % 3);
  const direction = i % 3 === 0 ? 'reverse' : 'normal';
  return {
    animation: `kivo-orbit ${1.5 * (10 + 3 * (i % 5))}s ${0.35 * i}s linear infinite ${direction}`,
    dot: {
      left: 2 * (40 + 22 * (i % 4)),
      top: -size / 2,
      width: size,
      height: size,
      background: THEME_ACCENT,
      boxShadow: `0 0 ${3 * size}px ${accentRgb(0.25)}`,
    },
  };
});

function describeForming(progress: number) {
  const formed = clamp((progress - 18) / 64);
  return {
    visibleCount: Math.floor(14 * formed) + 1,
    solidity: clamp((formed - 0.35) / 0.65),
    linkStrength: clamp(formed <= 0.6 ? (formed - 0.15) / 0.15 : 1 - (formed - 0.6) / 0.2),
  };
}

interface FormingLayerProps {
  layout: readonly SkeletonBlock[] | null | undefined;
  progress: number;
  width: number;
  height: number;
}

/** The layout grows out of the centre as glowing blocks, and settles into a wireframe. */
export function FormingLayer({ layout, progress, width, height }: FormingLayerProps) {
  const blocks = useMemo(() => sanitizeBlocks(layout), [layout]);
  const links = useMemo(() => autoConnect(blocks), [blocks]);
  const { visibleCount, solidity, linkStrength } = describeForming(progress);
  const scaleX = (width - 2 * PADDING_PX) / CANVAS_W;
  const scaleY = (height - 2 * PADDING_PX) / CANVAS_H;
  const visible = blocks.slice(0, visibleCount).map(({ x, y, w, h, role }, index) => ({
    x: x * scaleX + PADDING_PX,
    y: y * scaleY + PADDING_PX,
    w: w * scaleX,
    h: h * scaleY,
    role,
    index,
  }));
  return (
    <>
      <div
        className="absolute inset-0 m-auto size-65 transition-opacity duration-1000"
        style={{ ...glow(accentRgb(0.07), 30), opacity: 1 - 0.8 * solidity }}
      />
      {linkStrength > 0.01 && (
        <svg aria-hidden className="absolute inset-0 size-full" opacity={0.35 * linkStrength}>
          {links.map(([from, to], position) => {
            const [a, b] = [visible[from], visible[to]];
            if (!a || !b) return null;
            return (
              <path
                key={`${from}-${to}`}
                d={`M${a.x + a.w / 2} ${a.y + a.h / 2} L${b.x + b.w / 2} ${b.y + b.h / 2}`}
                stroke={THEME_ACCENT}
                strokeDasharray="4 6"
                style={{ animation: `kivo-dash 2s ${0.2 * position}s linear infinite` }}
              />
            );
          })}
        </svg>
      )}
      {visible.map((block) => (
        <Block key={block.index} {...block} solidity={solidity} />
      ))}
      {solidity < 0.5 &&
        PARTICLES.map(({ animation, dot }) => (
          <div
            key={animation}
            className="absolute top-1/2 left-1/2"
            style={{ animation, opacity: clamp(1 - 2.5 * solidity) }}
          >
            <div className="absolute rounded-full" style={dot} />
          </div>
        ))}
    </>
  );
}

function Block(props: SkeletonBlock & { index: number; solidity: number }) {
  const { x, y, w, h, role, index, solidity } = props;
  const shine = 0.35 * (1 - solidity);
  const place = {
    left: x,
    top: y,
    width: w,
    height: h,
    '--index': index,
  } as CSSProperties;
  const look: CSSProperties = {
    borderRadius: Math.round((Math.min(w, h) / 2) * (1 - solidity) + 12 * solidity),
    borderColor: white(0.08 * solidity),
    background:
      role === 'sidebar'
        ? `linear-gradient(135deg, ${accentRgb(0.12 + 0.06 * solidity)}, ${accentRgb(0.04 + 0.02 * solidity)})`
        : white(0.02 + 0.02 * solidity),
    boxShadow:
      shine > 0.02
        ? `0 0 ${Math.round(15 + 25 * shine)}px ${accentRgb(shine)}`
        : `0 1px 3px rgba(0,0,0,${0.12 * solidity})`,
    animation: solidity < 0.3 ? `kivo-breathe ${4 + 0.5 * index}s ease-in-out infinite` : 'none',
  };
  return (
    <div className="creation-block" style={place}>
      <div className="relative size-full overflow-hidden border" style={look}>
        {solidity > 0.2 && (
          <div className="creation-shimmer" style={{ opacity: clamp((solidity - 0.2) / 0.3) }} />
        )}
        {renderSkeletonDetail(role, w, (solidity - 0.4) / 0.6)}
      </div>
    </div>
  );
}
