// How many frames the chat renders while an answer streams in, against a bare page that appends the
// same text; and how long a long chat takes until its last screen is painted.
import type { Page } from 'playwright-core';
import { longAnswer } from '../testing/long-answer.ts';
import type { BenchmarkResult } from './compare.ts';
import { type BenchPages, type Conversation, openBenchPages } from './frames/pages.ts';

const streamMs = 10_000;
const rounds = Number(process.env.BENCH_ROUNDS ?? 3);

interface FrameStats {
  frames: number;
  longestGapMs: number;
}

export default async function measureFrames(): Promise<BenchmarkResult> {
  const pages = await openBenchPages();
  try {
    const details: string[] = [];
    const ratios: number[] = [];
    for (const length of [60_000, 300_000]) {
      const answer = longAnswer(length);
      const ours: FrameStats[] = [];
      const plain: FrameStats[] = [];
      for (let round = 0; round < rounds; round++) {
        ours.push(await streamIntoChat(await pages.openShell(), answer));
        plain.push(await streamIntoBarePage(await pages.openBare(), answer));
      }
      const ratio = median(ours, 'frames') / median(plain, 'frames');
      ratios.push(ratio);
      details.push(
        `${length.toLocaleString('en')} characters: ${ratio.toFixed(2)} (goal ${ratios.length > 1 ? '1.00' : '0.95'})`,
        ...[ours, plain].map(
          (stats, index) =>
            `  ${index === 0 ? 'ours ' : 'plain'} ${median(stats, 'frames')} frames, longest gap ${median(stats, 'longestGapMs').toFixed(0)} ms${index === 0 ? ' (goal 50)' : ''}`,
        ),
      );
    }
    details.push('until the last screen of a conversation is painted (goal 100 ms):');
    for (const [title, paintedMs] of await openConversations(pages)) {
      details.push(`  ${title}: ${paintedMs.toFixed(0)} ms`);
    }
    return { goal: 0.95, ratio: ratios[0] ?? 0, details };
  } finally {
    await pages.close();
  }
}

async function streamIntoChat(page: Page, answer: string): Promise<FrameStats> {
  await page.locator('textarea').fill('Go');
  await page.locator('textarea').press('Enter');
  await page.getByText('Go').waitFor();
  await page.waitForTimeout(500);
  return countFrames(page, answer, 'chat');
}

const streamIntoBarePage = (page: Page, answer: string) => countFrames(page, answer, 'bare');

async function countFrames(page: Page, answer: string, kind: 'chat' | 'bare'): Promise<FrameStats> {
  const stats = await page.evaluate(stream, { answer, kind, streamMs });
  await page.close();
  return stats;
}

/** Streams the text in even chunks, as a fast provider does. Runs inside the page. */
function stream(options: { answer: string; kind: 'chat' | 'bare'; streamMs: number }) {
  const { answer, kind, streamMs } = options;
  const box = document.querySelector('#box');
  const streamText = (text: string) => {
    if (kind === 'chat')
      return (globalThis as unknown as { streamText(text: string): void }).streamText(text);
    document.querySelector('pre')?.append(text);
    box?.scrollTo(0, box.scrollHeight);
  };
  return new Promise<{ frames: number; longestGapMs: number }>((resolve) => {
    const start = performance.now();
    let last = start;
    let frames = 0;
    let longestGapMs = 0;
    let sent = 0;
    const timer = setInterval(() => {
      const due = Math.floor((answer.length * (performance.now() - start)) / streamMs);
      if (due > sent) streamText(answer.slice(sent, due));
      sent = Math.max(sent, due);
    }, 20);
    const onFrame = () => {
      const now = performance.now();
      frames++;
      longestGapMs = Math.max(longestGapMs, now - last);
      last = now;
      if (now - start < streamMs) requestAnimationFrame(onFrame);
      else {
        clearInterval(timer);
        resolve({ frames, longestGapMs });
      }
    };
    requestAnimationFrame(onFrame);
  });
}

const lastWords = 'And that is all.';

async function openConversations(pages: BenchPages): Promise<[title: string, paintedMs: number][]> {
  const conversation = (title: string, count: number, lastLength: number): Conversation => ({
    title,
    messages: Array.from({ length: count }, (_, index) =>
      index % 2 === 0
        ? { role: 'user', content: `Question ${index}` }
        : {
            role: 'assistant',
            content: `${longAnswer(index === count - 1 ? lastLength : 1_000)}\n\n${lastWords}`,
          },
    ),
  });
  const conversations = [
    conversation('20 messages', 20, 1_000),
    conversation('2,000 messages', 2_000, 1_000),
    conversation('2,000 messages, the last of 300,000 characters', 2_000, 300_000),
  ];
  const measured = new Map<string, number[]>(conversations.map(({ title }) => [title, []]));
  for (let round = 0; round < rounds; round++) {
    const page = await pages.openShell({
      conversations: [{ title: 'Empty', messages: [] }, ...conversations],
    });
    for (const [title, times] of measured) {
      await page.getByRole('button', { name: title, exact: true }).waitFor();
      times.push(await page.evaluate(openConversation, { title, lastWords }));
    }
    await page.close();
  }
  return [...measured].map(([title, times]) => [title, middle(times)]);
}

/** Clicks the conversation and returns how long it takes until its end is on the screen. */
async function openConversation({ title, lastWords }: { title: string; lastWords: string }) {
  const isShown = () => {
    const list = document.querySelector('[role=log]');
    const last = [...(list?.querySelectorAll('[data-row-key]') ?? [])].at(-1);
    const isEnd = last?.textContent?.includes(lastWords);
    return isEnd && last && list && last.getBoundingClientRect().top < list.clientHeight;
  };
  const nextFrame = () => new Promise(requestAnimationFrame);
  const before = document.querySelector('[role=log] [data-row-key]');
  const start = performance.now();
  document.querySelector<HTMLElement>(`[data-session="${title}"]`)?.click();
  while (before?.isConnected || !isShown()) await nextFrame();
  // The frame has been painted by the time the next task runs.
  await new Promise((painted) => setTimeout(painted));
  return performance.now() - start;
}

function median(stats: FrameStats[], figure: keyof FrameStats): number {
  return middle(stats.map((one) => one[figure]));
}

function middle(values: number[]): number {
  return values.toSorted((one, other) => one - other)[values.length >> 1] ?? 0;
}
