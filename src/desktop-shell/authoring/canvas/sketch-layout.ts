// The wireframe that stands for an app while it is being created, in a design space of 680 by 440.

export const CANVAS_W = 680;
export const CANVAS_H = 440;
const MAX_BLOCKS = 20;

export interface SkeletonBlock {
  x: number;
  y: number;
  w: number;
  h: number;
  /** A role without a detail of its own is rendered as "content". */
  role?: string;
}

type Link = [from: number, to: number];

const DEFAULT_LAYOUT: SkeletonBlock[] = [
  { x: 0, y: 0, w: 680, h: 40, role: 'header' },
  { x: 0, y: 40, w: 176, h: 360, role: 'sidebar' },
  { x: 192, y: 56, w: 120, h: 20, role: 'content' },
  { x: 192, y: 88, w: 228, h: 110, role: 'card' },
  { x: 436, y: 88, w: 228, h: 110, role: 'card' },
  { x: 192, y: 214, w: 472, h: 42, role: 'list-row' },
  { x: 192, y: 264, w: 472, h: 42, role: 'list-row' },
  { x: 192, y: 314, w: 472, h: 42, role: 'list-row' },
  { x: 0, y: 400, w: 680, h: 40, role: 'status-bar' },
];

export const clamp = (value: number, max = 1) => Math.min(max, Math.max(0, value));

export function sanitizeBlocks(blocks?: readonly SkeletonBlock[] | null): SkeletonBlock[] {
  if (!Array.isArray(blocks) || blocks.length === 0) return DEFAULT_LAYOUT;
  return blocks.slice(0, MAX_BLOCKS).map(({ x, y, w, h, role }) => ({
    x: clamp(x, CANVAS_W),
    y: clamp(y, CANVAS_H),
    w: Math.max(10, Math.min(w, CANVAS_W - Math.max(0, x))),
    h: Math.max(10, Math.min(h, CANVAS_H - Math.max(0, y))),
    role: role || 'content',
  }));
}

/** The header links to what hangs below it, the sidebar to its neighbour, and the rest in a chain. */
export function autoConnect(blocks: readonly SkeletonBlock[]): Link[] {
  const all = blocks.map((block, index) => ({ ...block, index }));
  const header = all.find(({ role }) => role === 'header');
  const sidebar = all.find(({ role }) => role === 'sidebar');
  const rest = all.filter((block) => block !== header && block !== sidebar);
  const links: Link[] = [];

  for (const block of all) {
    if (!header || block === header) continue;
    const gap = block.y - header.y - header.h;
    if (gap >= 0 && gap <= 20) links.push([header.index, block.index]);
  }
  const beside = rest
    .toSorted((a, b) => a.y - b.y)
    .find(({ x }) => sidebar && x >= sidebar.x + sidebar.w);
  if (sidebar && beside) links.push([sidebar.index, beside.index]);

  const chain = rest.toSorted((a, b) => a.y - b.y || a.x - b.x);
  for (const [at, a] of chain.entries()) {
    const b = chain[at + 1];
    const overlaps = b && a.x < b.x + b.w && b.x < a.x + a.w;
    if (overlaps && b.y - a.y - a.h < 30) links.push([a.index, b.index]);
  }
  return links;
}
