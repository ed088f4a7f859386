// The coloured lines of a code block, which may still be growing.
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ColoredLine, HighlightReply, HighlightRequest } from './messages.ts';

/** A longer listing stays plain from there on: nobody reads it for its colours. */
const mostLines = 1_500;
const keptBlocks = 200;
const longestWaitMs = 300;

/** Blocks seen before have their colours at once. */
const known = new Map<string, ColoredLine[]>();
const listeners = new Map<number, (lines: ColoredLine[]) => void>();
let worker: Worker | undefined;
let askCount = 0;
let replies: HighlightReply[] = [];

const noLines: ColoredLine[] = [];
const keyOf = (code: string, language: string) => `${language}\n${code}`;

export function useColoredLines(code: string, language: string, isOpen: boolean): ColoredLine[] {
  const [lines, show] = useState(() => known.get(keyOf(code, language)) ?? noLines);
  const block = useRef<ColoredBlock | undefined>(undefined);
  useEffect(() => {
    // A block that streams past faster than the page can follow needs no colours.
    const turn = requestIdleCallback(
      () => {
        block.current ??= new ColoredBlock(show);
        block.current.read(code, language, isOpen);
      },
      { timeout: longestWaitMs },
    );
    return () => cancelIdleCallback(turn);
  }, [code, language, isOpen]);
  useEffect(
    () => () => {
      block.current?.dispose();
      block.current = undefined;
    },
    [],
  );
  return lines;
}

class ColoredBlock {
  private id = 0;
  private language = '';
  private lines = noLines;
  private sentCount = 0;
  private lastSent = '';
  private readonly show: (lines: ColoredLine[]) => void;

  constructor(show: (lines: ColoredLine[]) => void) {
    this.show = show;
  }

  /** Sends the whole lines that are new. */
  read(code: string, language: string, isOpen: boolean): void {
    const lines = code.split('\n', mostLines);
    const isSameText = this.sentCount === 0 || lines[this.sentCount - 1] === this.lastSent;
    if (language !== this.language || !isSameText) this.restart(language);
    if (!language || (!isOpen && this.takeKnown(code))) return;
    const isLastWhole = !isOpen || lines.length === mostLines;
    const fresh = lines.slice(this.sentCount, isLastWhole ? undefined : -1);
    if (fresh.length === 0) return;
    this.sentCount += fresh.length;
    this.lastSent = fresh.at(-1) ?? '';
    const key = isOpen ? undefined : keyOf(code, language);
    listeners.set(this.id, (added) => {
      this.lines = [...this.lines, ...added];
      if (key && this.lines.length >= this.sentCount) remember(key, this.lines);
      this.show(this.lines);
    });
    ask({ id: this.id, language, code: fresh.join('\n') });
  }

  dispose(): void {
    if (listeners.delete(this.id)) ask({ id: this.id, isOver: true });
  }

  private restart(language: string): void {
    this.dispose();
    this.id = ++askCount;
    this.language = language;
    this.sentCount = 0;
    if (this.lines !== noLines) this.show(noLines);
    this.lines = noLines;
  }

  private takeKnown(code: string): boolean {
    const lines = known.get(keyOf(code, this.language));
    if (!lines) return false;
    this.show(lines);
    return true;
  }
}

function remember(key: string, lines: ColoredLine[]): void {
  known.set(key, lines);
  const [oldest] = known.keys();
  if (known.size > keptBlocks && oldest !== undefined) known.delete(oldest);
}

/** All at once, and only where the next frame is drawn anyway. */
function showReplies(): void {
  const due = replies;
  replies = [];
  flushSync(() => {
    for (const { id, lines } of due) listeners.get(id)?.(lines);
  });
}

function ask(request: HighlightRequest): void {
  if (!worker) {
    worker = new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module' });
    worker.onmessage = ({ data }: MessageEvent<HighlightReply>) => {
      if (replies.push(data) === 1) requestAnimationFrame(showReplies);
    };
  }
  worker.postMessage(request);
}
