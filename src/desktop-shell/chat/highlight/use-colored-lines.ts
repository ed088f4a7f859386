// The coloured lines of a code block, which may still be growing.
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ColoredLine, HighlightReply, HighlightRequest } from './messages.ts';

/** Lines beyond this limit are not highlighted. */
const maxLines = 1_500;
const maxCachedBlocks = 200;
const maxWaitMs = 300;

/** Finished blocks, cached so that they are highlighted immediately when they remount. */
const cache = new Map<string, ColoredLine[]>();
const listeners = new Map<number, (lines: ColoredLine[]) => void>();
let worker: Worker | undefined;
let requestCount = 0;
let replies: HighlightReply[] = [];

const noLines: ColoredLine[] = [];
const keyOf = (code: string, language: string) => `${language}\n${code}`;

export function useColoredLines(code: string, language: string, isOpen: boolean): ColoredLine[] {
  const [lines, show] = useState(() => cache.get(keyOf(code, language)) ?? noLines);
  const block = useRef<ColoredBlock | undefined>(undefined);
  useEffect(() => {
    // Wait for idle time, which skips blocks that scroll out of view before the page catches up.
    const idleCallback = requestIdleCallback(
      () => {
        block.current ??= new ColoredBlock(show);
        block.current.read(code, language, isOpen);
      },
      { timeout: maxWaitMs },
    );
    return () => cancelIdleCallback(idleCallback);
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

  /** Sends the newly completed lines to the worker. */
  read(code: string, language: string, isOpen: boolean): void {
    const lines = code.split('\n', maxLines);
    const isSameText = this.sentCount === 0 || lines[this.sentCount - 1] === this.lastSent;
    if (language !== this.language || !isSameText) this.restart(language);
    if (!language || (!isOpen && this.showCached(code))) return;
    const isLastLineComplete = !isOpen || lines.length === maxLines;
    const fresh = lines.slice(this.sentCount, isLastLineComplete ? undefined : -1);
    if (fresh.length === 0) return;
    this.sentCount += fresh.length;
    this.lastSent = fresh.at(-1) ?? '';
    const key = isOpen ? undefined : keyOf(code, language);
    listeners.set(this.id, (added) => {
      this.lines = [...this.lines, ...added];
      if (key && this.lines.length >= this.sentCount) remember(key, this.lines);
      this.show(this.lines);
    });
    postRequest({ id: this.id, language, code: fresh.join('\n') });
  }

  dispose(): void {
    if (listeners.delete(this.id)) postRequest({ id: this.id, isDisposed: true });
  }

  private restart(language: string): void {
    this.dispose();
    this.id = ++requestCount;
    this.language = language;
    this.sentCount = 0;
    if (this.lines !== noLines) this.show(noLines);
    this.lines = noLines;
  }

  private showCached(code: string): boolean {
    const lines = cache.get(keyOf(code, this.language));
    if (!lines) return false;
    this.show(lines);
    return true;
  }
}

function remember(key: string, lines: ColoredLine[]): void {
  cache.set(key, lines);
  const [oldest] = cache.keys();
  if (cache.size > maxCachedBlocks && oldest !== undefined) cache.delete(oldest);
}

/** Applies all pending replies in a single render, inside an animation frame. */
function showReplies(): void {
  const due = replies;
  replies = [];
  flushSync(() => {
    for (const { id, lines } of due) listeners.get(id)?.(lines);
  });
}

function postRequest(request: HighlightRequest): void {
  if (!worker) {
    worker = new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module' });
    worker.onmessage = ({ data }: MessageEvent<HighlightReply>) => {
      if (replies.push(data) === 1) requestAnimationFrame(showReplies);
    };
  }
  worker.postMessage(request);
}
