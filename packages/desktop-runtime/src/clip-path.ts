import type { Hole, Rectangle } from './interface.ts';

/** The CSS `clip-path` that cuts the holes out of a view with these bounds. */
export function clipPathFor(bounds: Rectangle, holes: readonly Hole[]): string {
  if (holes.length === 0) return 'none';
  // The even-odd rule would fill the overlap of two holes, so later holes are split around earlier ones.
  const disjoint = holes.flatMap((hole, index) =>
    holes.slice(0, index).reduce((parts, earlier) => subtract(parts, earlier), [hole]),
  );
  const outlines = [bounds, ...disjoint].map((shape) =>
    outline({ ...shape, x: shape.x - bounds.x, y: shape.y - bounds.y }),
  );
  return `path(evenodd, "${outlines.join(' ')}")`;
}

function subtract(parts: Hole[], cut: Rectangle): Hole[] {
  return parts.flatMap((part) => {
    const { x, y, width, height } = part;
    const [left, right] = [Math.max(x, cut.x), Math.min(x + width, cut.x + cut.width)];
    const [top, bottom] = [Math.max(y, cut.y), Math.min(y + height, cut.y + cut.height)];
    if (left >= right || top >= bottom) return [part];
    return [
      { x, y, width, height: top - y },
      { x, y: bottom, width, height: y + height - bottom },
      { x, y: top, width: left - x, height: bottom - top },
      { x: right, y: top, width: x + width - right, height: bottom - top },
    ].filter((rest) => rest.width > 0 && rest.height > 0);
  });
}

function outline({ x, y, width, height, cornerRadius = 0 }: Hole): string {
  const r = Math.min(cornerRadius, width / 2, height / 2);
  const [across, down] = [width - 2 * r, height - 2 * r];
  const arc = (dx: number, dy: number) => `a${r} ${r} 0 0 1 ${dx} ${dy}`;
  return `M${x + r} ${y} h${across} ${arc(r, r)} v${down} ${arc(-r, r)} h${-across} ${arc(-r, -r)} v${-down} ${arc(r, -r)} Z`;
}
