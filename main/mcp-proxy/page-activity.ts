// Which pages run tool calls now.
import type { FramedPage } from '../app-views/framed-pages.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';

type ToolPage = AppViewEntry | FramedPage;

const callCounts = new WeakMap<ToolPage, number>();

export const hasRunningCalls = (page: ToolPage): boolean => Boolean(callCounts.get(page));

/** Lasts until the returned function is called. */
export function noteRunningCall(page: ToolPage): () => void {
  const count = (step: number) => void callCounts.set(page, (callCounts.get(page) ?? 0) + step);
  count(1);
  return () => count(-1);
}
