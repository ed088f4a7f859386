// The shell measures in layout pixels, which grow with its zoom; views are placed in the window's.
import type { Hole } from '@kivostrell/desktop-runtime/interface';
import type { AppViewBounds } from '../../contracts/ipc/app-view.ts';

export function scaleBoundsForZoom(bounds: AppViewBounds, factor: number): AppViewBounds {
  if (factor === 1) return bounds;
  const scale = (length: number) => Math.round(length * factor);
  const { x, y, width, height } = bounds;
  return { x: scale(x), y: scale(y), width: scale(width), height: scale(height) };
}

export function scaleHolesForZoom(holes: readonly Hole[], factor: number): Hole[] {
  return holes.map(({ cornerRadius = 0, ...bounds }) => ({
    ...scaleBoundsForZoom(bounds, factor),
    cornerRadius: cornerRadius * factor,
  }));
}
