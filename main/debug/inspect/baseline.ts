import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { Evidence, PageBaseline } from '../../../contracts/debug/inspect.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import type { LivePage } from '../page/live-page.ts';
import { baselineFilePath, getOrCreateRunStore } from '../runs.ts';

/** The first request of a run captures its baseline; later ones report what has changed since. */
export async function diffAgainstBaseline(
  live: LivePage,
  runId: string,
): Promise<Evidence['baseline_diff']> {
  const now = await capture(live);
  const saved = await readTextIfThere(baselineFilePath(runId));
  if (!saved) {
    getOrCreateRunStore(runId);
    await atomicWrite(baselineFilePath(runId), JSON.stringify(now));
    return { captured: true };
  }
  const before: PageBaseline = JSON.parse(saved);
  return {
    captured: false,
    since: before.capturedAt,
    titleChanged: now.title !== before.title,
    elementCountDelta: now.elementCount - before.elementCount,
    errors: compare(before.errors, now.errors),
    text: compare(before.textLines, now.textLines),
  };
}

async function capture(live: LivePage): Promise<PageBaseline> {
  const { title, elementCount, text } = await live.readOverview();
  const errors = (await live.readHook('__kivostrell_errors')).map(({ msg }) => msg);
  return live.redact({
    capturedAt: Date.now(),
    title,
    elementCount,
    errors,
    textLines: text.split('\n').filter(Boolean),
  });
}

function compare(before: string[], now: string[]) {
  const [old, current] = [new Set(before), new Set(now)];
  return { added: [...current.difference(old)], removed: [...old.difference(current)] };
}
