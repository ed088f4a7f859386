// Rows are rendered in blocks, so that React and the browser can skip most of a long transcript.
import type { Row } from '../rows/row.ts';
import type { Fields } from '../store/messages.ts';

export interface Block {
  id: number;
  rows: Row[];
}

const rowsPerBlock = 30;

/**
 * A row stays in its block, since moving would reset its state. Unchanged rows and blocks keep
 * their identity.
 */
export function arrangeBlocks(rows: Row[], previous: Block[]): Block[] {
  const known = new Map<string, { row: Row; blockId: number }>();
  for (const { id, rows } of previous) {
    for (const row of rows) known.set(row.key, { row, blockId: id });
  }

  const blocks: Block[] = [];
  for (const next of rows) {
    const earlier = known.get(next.key);
    const row = reuse(earlier?.row, next);
    const last = blocks.at(-1);
    const id = earlier?.blockId ?? (last && last.rows.length >= rowsPerBlock ? last.id + 1 : 0);
    if (last && id <= last.id) last.rows.push(row);
    else blocks.push({ id, rows: [row] });
  }

  const previousById = new Map(previous.map((block) => [block.id, block]));
  return blocks.map((block) => {
    const earlier = previousById.get(block.id);
    const isSame =
      earlier?.rows.length === block.rows.length &&
      earlier.rows.every((row, index) => row === block.rows[index]);
    return isSame ? earlier : block;
  });
}

/** The earlier record if all its fields are the same as the new one's. */
export function reuse<Value extends object>(earlier: Value | undefined, next: Value): Value {
  if (!earlier) return next;
  for (const field in next) {
    if (!isSame((earlier as Fields)[field], next[field])) return next;
  }
  return earlier;
}

/** Rows get new lists with the same items. */
const isSame = (earlier: unknown, next: unknown): boolean =>
  earlier === next ||
  (Array.isArray(earlier) &&
    Array.isArray(next) &&
    earlier.length === next.length &&
    next.every((item, index) =>
      typeof item === 'object'
        ? reuse(earlier[index], item) === earlier[index]
        : item === earlier[index],
    ));
