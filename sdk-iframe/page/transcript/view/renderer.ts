// Connects the store's mutable list to React: at most one update per frame, in which rows that did
// not change keep their identity.
import type { LedgerSnapshot } from '../../../../contracts/authoring/delivery-ledger.ts';
import { buildRows, type RowOptions } from '../rows/build-rows.ts';
import type { Row } from '../rows/row.ts';
import type { Fields, TranscriptMessage } from '../store/messages.ts';

/** The state of the run that the page follows, for the working and done cards. */
export interface RunProgress {
  runId: string | null;
  phase: string;
  terminal: boolean;
  ledgerSnapshot: LedgerSnapshot | null;
}

export interface TranscriptFrame {
  rows: Row[];
  devMode: boolean;
  progress: RunProgress;
}

interface RenderOptions extends RowOptions {
  progress?: RunProgress;
}

export const NO_PROGRESS: RunProgress = {
  runId: null,
  phase: 'requirement',
  terminal: false,
  ledgerSnapshot: null,
};

/** A hidden window gets no animation frames. */
const hiddenFrameMs = 100;

export class TranscriptRenderer {
  private frame: TranscriptFrame = { rows: [], devMode: false, progress: NO_PROGRESS };
  private readonly listeners = new Set<() => void>();
  private drawPending: (() => void) | undefined;

  /** Cheap enough to call after every event. */
  render(messages: readonly TranscriptMessage[], options: RenderOptions = {}): void {
    const isScheduled = this.drawPending !== undefined;
    this.drawPending = () => this.draw(messages, options);
    if (isScheduled) return;
    const flush = () => {
      cancelAnimationFrame(request);
      clearTimeout(timer);
      const draw = this.drawPending;
      this.drawPending = undefined;
      draw?.();
    };
    const request = requestAnimationFrame(flush);
    const timer = setTimeout(flush, hiddenFrameMs);
  }

  readonly getFrame = (): TranscriptFrame => this.frame;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  private draw(messages: readonly TranscriptMessage[], options: RenderOptions): void {
    const { devMode = false, progress = NO_PROGRESS } = options;
    const previous = new Map(this.frame.rows.map((row) => [row.key, row]));
    const rows = buildRows(messages, options).map((row) => reuse(previous.get(row.key), row));
    this.frame = { rows, devMode, progress: reuse(this.frame.progress, { ...progress }) };
    for (const listener of this.listeners) listener();
  }
}

/** The earlier record if all its fields are the same as the new one's. */
function reuse<Value extends object>(earlier: Value | undefined, next: Value): Value {
  if (!earlier) return next;
  for (const field in next) {
    if ((earlier as Fields)[field] !== next[field]) return next;
  }
  return earlier;
}
