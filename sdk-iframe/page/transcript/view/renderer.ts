// Connects the store's mutable list to React: however often it changes, React gets one update
// per frame.
import type { LedgerSnapshot } from '../../../../contracts/authoring/delivery-ledger.ts';
import { buildRows, type RowOptions } from '../rows/build-rows.ts';
import type { TranscriptMessage } from '../store/messages.ts';
import { arrangeBlocks, type Block, reuse } from './blocks.ts';

/** The state of the run that the page follows, for the working and done cards. */
interface RunProgress {
  runId: string | null;
  phase: string;
  terminal: boolean;
  ledgerSnapshot: LedgerSnapshot | null;
}

export interface TranscriptFrame {
  blocks: Block[];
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
  private frame: TranscriptFrame = { blocks: [], devMode: false, progress: NO_PROGRESS };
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
    const blocks = arrangeBlocks(buildRows(messages, options), this.frame.blocks);
    this.frame = { blocks, devMode, progress: reuse(this.frame.progress, { ...progress }) };
    for (const listener of this.listeners) listener();
  }
}
