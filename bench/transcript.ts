// The longest gap between frames while a run of 5,000 events streams into the authoring chat's
// transcript, and while the user scrolls back through it. The ratio is that gap over 50 ms.
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { serveGallery } from '../testing/serve-gallery.ts';
import { streamedText, toolCall } from '../testing/transcript/agent-messages.ts';
import type { BenchmarkResult } from './compare.ts';

const eventCount = 5000;
const streamMs = 10_000;
const maxGapMs = 50;
const rounds = Number(process.env.BENCH_ROUNDS ?? 3);

export default async function measureTranscript(): Promise<BenchmarkResult> {
  const served = await serveGallery(
    fileURLToPath(new URL('../testing/transcript', import.meta.url)),
  );
  try {
    const details: string[] = [];
    const longestGaps: number[] = [];
    for (let round = 0; round < rounds; round++) {
      const page = await served.browser.newPage({ viewport: { width: 480, height: 800 } });
      await page.goto(`${served.address}?empty`);
      await page.getByRole('button').first().waitFor();
      await page.evaluate((events) => Object.assign(globalThis, { events }), recordRun());
      const streaming = await measureGaps(page, () => page.evaluate(stream, streamMs));
      const scrolling = await measureGaps(page, () => scrollBack(page));
      const rows = await page.locator('.transcript-block > *').count();
      details.push(
        `${rows} rows; streaming: ${describe(streaming)}; scrolling: ${describe(scrolling)}`,
      );
      longestGaps.push(Math.max(...streaming, ...scrolling));
      if (round === 0) details.push(`  restoring them at once: ${await page.evaluate(restore)} ms`);
      await page.close();
    }
    const median = longestGaps.toSorted((one, other) => one - other)[rounds >> 1] ?? 0;
    return { ratio: median / maxGapMs, goal: 1, details };
  } finally {
    await served.close();
  }
}

const describe = (gaps: number[]) =>
  `${gaps.length} frames, longest gap ${Math.max(...gaps).toFixed(0)} ms, ${gaps.filter((gap) => gap > maxGapMs).length} above ${maxGapMs}`;

/** Narration between all calls, so that the noise budget hides none of the rows. */
function recordRun(): object[] {
  const events: object[] = [];
  for (let step = 0; events.length < eventCount; step++) {
    const edit = { file_path: `part-${step}.js`, old_string: 'a', new_string: 'line\n'.repeat(40) };
    events.push(
      ...streamedText(`第 ${step} 步：先调整计时器的布局，`, '再把今天完成的次数保存下来。'),
      ...toolCall('Edit', edit, 'ok'),
      ...toolCall('Bash', { command: '$KIVOSTRELL_CLI validate' }, 'ok'),
    );
  }
  return events.slice(0, eventCount);
}

async function measureGaps(page: Page, work: () => Promise<void>): Promise<number[]> {
  const recording = await page.evaluateHandle(() => {
    const state = { gaps: [] as number[], isOn: true };
    let last = performance.now();
    const tick = () => {
      state.gaps.push(performance.now() - last);
      last = performance.now();
      if (state.isOn) requestAnimationFrame(tick);
    };
    requestAnimationFrame(tick);
    return state;
  });
  await work();
  return recording.evaluate((state) => Object.assign(state, { isOn: false }).gaps);
}

/** Runs inside the page, and renders after every event as the chat page does. */
async function stream(durationMs: number): Promise<void> {
  const { events } = globalThis as unknown as { events: object[] };
  const startedAt = performance.now();
  for (const [index, event] of events.entries()) {
    const waitMs = startedAt + (index / events.length) * durationMs - performance.now();
    if (waitMs > 0) await new Promise((resolve) => setTimeout(resolve, waitMs));
    gallery.store.ingest(event);
    gallery.render();
  }
}

async function scrollBack(page: Page): Promise<void> {
  await page.mouse.move(240, 400);
  const log = await page.getByRole('log').elementHandle();
  while (await log?.evaluate((box) => box.scrollTop > 0)) await page.mouse.wheel(0, -400);
}

/** How long a saved transcript takes until it is painted. Runs inside the page. */
async function restore(): Promise<number> {
  const show = async (messages: ReturnType<typeof gallery.store.getMessages>) => {
    gallery.store.replaceMessages(messages);
    gallery.render();
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  };
  const saved = structuredClone(gallery.store.getMessages());
  await show([]);
  const startedAt = performance.now();
  await show(saved);
  return Math.round(performance.now() - startedAt);
}
