import type { CSSProperties } from 'react';
import { accentRgb } from '../../../../contracts/theme/colors.ts';

const cyanRgb = (alpha: number) => `rgba(96,165,250,${alpha})`;

export const glow = (color: string, blurPx: number): CSSProperties => ({
  background: `radial-gradient(closest-side, ${color}, transparent)`,
  filter: `blur(${blurPx}px)`,
});

const CONVERGE = Array.from({ length: 24 }, (_, i) => {
  const angle = (2 * Math.PI * i) / 24 + 0.4 * (i % 3);
  const distance = 30 + 6 * (i % 5);
  const size = 1.5 + (i % 4);
  const color = i % 7 === 0 ? cyanRgb : accentRgb;
  return {
    '--dx': `${Math.cos(angle) * distance}cqw`,
    '--dy': `${Math.sin(angle) * distance}cqh`,
    width: size,
    height: size,
    background: color(1),
    boxShadow: `0 0 ${6 * size}px ${color(0.6)}`,
    animation: `kivo-converge ${6 + 2 * (i % 5)}s ${0.5 * i}s ease-in-out infinite`,
  };
});

const MOTES = Array.from({ length: 10 }, (_, i) => ({
  left: `${10 + ((37 * i + 13) % 80)}%`,
  top: `${10 + ((53 * i + 7) % 80)}%`,
  width: 1 + (i % 3),
  height: 1 + (i % 3),
  background: accentRgb(0.15),
  animation: `kivo-mote ${20 + 8 * (i % 4)}s ${1.5 * i}s ease-in-out infinite`,
}));

/** Light gathers towards the centre. */
export function InceptionLayer() {
  return (
    <>
      <div
        className="absolute top-[18%] left-1/5 h-[65%] w-3/5 animate-[kivo-nebula_18s_ease-in-out_infinite]"
        style={glow(accentRgb(0.12), 40)}
      />
      <div
        className="absolute top-[32%] left-[53%] h-1/2 w-2/5 animate-[kivo-nebula-small_22s_ease-in-out_infinite]"
        style={glow(cyanRgb(0.08), 35)}
      />
      {CONVERGE.map((style) => (
        <div
          key={style.animation}
          className="absolute inset-0 m-auto rounded-full opacity-0"
          style={style}
        />
      ))}
      <div
        className="absolute inset-0 m-auto size-25 animate-[kivo-glow_5s_ease-in-out_infinite]"
        style={glow(accentRgb(0.15), 25)}
      />
      {MOTES.map((style) => (
        <div key={style.animation} className="absolute rounded-full opacity-0" style={style} />
      ))}
    </>
  );
}
