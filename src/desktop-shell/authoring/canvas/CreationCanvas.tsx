import { Spinner } from '@kivostrell/ui';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { accentRgb, THEME_ACCENT } from '../../../../contracts/theme/colors.ts';
import { useT } from '../../../store/translate.ts';
import { FormingLayer } from './FormingLayer.tsx';
import { InceptionLayer } from './InceptionLayer.tsx';
import { CANVAS_H, CANVAS_W, clamp, type SkeletonBlock } from './sketch-layout.ts';
import './styles.css';

type Stage = 'idle' | 'inception' | 'forming' | 'reveal' | 'done';

interface CreationCanvasProps {
  layout?: readonly SkeletonBlock[] | null;
  /** From 0 to 100. */
  progress: number;
  stage: Stage;
}

/** Each label holds below its progress. */
const labels = {
  inception: [
    [6, 'conceiving'],
    [12, 'gathering'],
    [Infinity, 'takingShape'],
  ],
  forming: [
    [28, 'frame'],
    [38, 'layout'],
    [50, 'components'],
    [62, 'details'],
    [72, 'colors'],
    [Infinity, 'almostDone'],
  ],
  reveal: [[Infinity, 'appearing']],
  idle: [],
  done: [],
} as const;

/** The animation that stands where an app is about to appear. It is dark in both themes. */
export function CreationCanvas({ layout, progress, stage }: CreationCanvasProps) {
  const t = useT();
  const { ref, size } = useMeasuredSize();
  const label = labels[stage].find(([below]) => progress < below)?.[1];
  const veil = stage === 'reveal' ? 1 - clamp((progress - 82) / 14) : 0;
  const dots = `radial-gradient(${accentRgb(0.04)} 1px, transparent 1px) 0 0 / 20px 20px`;
  return (
    <div ref={ref} data-stage={stage} className="creation-canvas">
      {label && <div className="creation-enter absolute inset-0" style={{ background: dots }} />}
      <Layer isShown={stage === 'inception'}>
        <InceptionLayer />
      </Layer>
      <Layer isShown={stage === 'forming'}>
        <FormingLayer layout={layout} progress={progress} {...size} />
      </Layer>
      {veil > 0 && (
        <div
          className="pointer-events-none absolute inset-0 transition-all duration-300 ease-out"
          style={{
            backdropFilter: `blur(${Math.round(24 * veil)}px)`,
            background: `rgba(8,8,12,${0.35 * veil})`,
          }}
        />
      )}
      {label && (
        <div role="status" className="creation-label">
          <span style={{ color: THEME_ACCENT }} className="flex">
            <Spinner className="size-3.5" />
          </span>
          <span key={label} className="creation-enter">
            {t(`creationCanvas.${label}`)}
          </span>
        </div>
      )}
      {stage === 'done' && <p className="creation-badge">{t('creationCanvas.ready')}</p>}
    </div>
  );
}

/** Stays mounted until it has faded out. */
function Layer({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const [isMounted, setIsMounted] = useState(isShown);
  if (isShown && !isMounted) setIsMounted(true);
  if (!isMounted) return null;
  return (
    <div
      className="creation-layer"
      data-leaving={isShown ? undefined : ''}
      onTransitionEnd={(event) => event.target === event.currentTarget && setIsMounted(isShown)}
    >
      {children}
    </div>
  );
}

function useMeasuredSize() {
  const ref = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: CANVAS_W, height: CANVAS_H });
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    const observer = new ResizeObserver(() =>
      setSize({ width: element.clientWidth || CANVAS_W, height: element.clientHeight || CANVAS_H }),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return { ref, size };
}
