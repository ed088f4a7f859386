// What the transcript shows, one row after the other. A row is a snapshot: items change in place.
import type { Card, SelectedElement, SystemSeverity, ToolUse } from '../store/messages.ts';

export interface WorkRow {
  kind: 'work';
  key: string;
  title: string;
  detail: string;
  status: string;
  severity: ToolUse['severity'];
  /** Without one, a status dot is shown. */
  iconName: string | null;
  /** What the row unfolds to; empty if it cannot. */
  content: string;
}

export interface UserRow {
  kind: 'user';
  key: string;
  text: string;
  selectedElements: SelectedElement[];
  attachedFiles: string[];
}

export interface CardRow extends Pick<Card, 'cardType' | 'payload' | 'runId'> {
  kind: 'card';
  key: string;
  /** The payload as JSON, which reveals changes made in place. */
  signature: string;
}

export interface AssistantRow {
  kind: 'assistant';
  key: string;
  text: string;
}

export type Row =
  | WorkRow
  | UserRow
  | CardRow
  | { kind: 'choice'; key: string; label: string; text: string }
  | AssistantRow
  | { kind: 'system'; key: string; text: string; severity: SystemSeverity }
  | { kind: 'collapsed'; key: string; rows: WorkRow[] }
  | { kind: 'dev'; key: string; events: readonly unknown[]; count: number }
  /** `text` says what keeps the agent waiting, if anything does. */
  | { kind: 'typing'; key: string; text: string }
  | { kind: 'empty'; key: string };

/** Consecutive items that share one row, or none if they are noise. */
export interface Group {
  length: number;
  row?: WorkRow | AssistantRow;
}

/** The unbroken run of items from `start` on that pass the test. */
export function takeRun<Item, Match extends Item>(
  items: readonly Item[],
  start: number,
  belongs: (item: Item) => item is Match,
): Match[] {
  const run: Match[] = [];
  for (let at = start; at < items.length; at++) {
    const item = items[at] as Item;
    if (!belongs(item)) break;
    run.push(item);
  }
  return run;
}
