// Compares sequential requests from a page of the desktop with a bare WebSocket between a page and a
// Node program.
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { endProgram, type OpenDesktop } from '../testing/desktop-driver.ts';
import { findPage, servePages, startBareBrowser } from './bare-browser.ts';
import type { BenchmarkResult } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';

const rounds = 15;
const requestsPerRound = 500;
/** Longer than a round takes, so that only one page is busy at a time. */
const turnMs = 600;
/** The resolution of `performance.now()` in a page. */
const clockStepMs = 0.1;

interface RoundTrips {
  desktop: OpenDesktop;
  /** A part of the address of the page that makes our requests. */
  pageAddress: string;
  /** The source of a function that makes one request in that page. */
  request: string;
  /** What the bare server answers. */
  answer(message: string): string;
}

export function compareRoundTrips({
  desktop,
  pageAddress,
  request,
  answer,
}: RoundTrips): Promise<Pick<BenchmarkResult, 'ratio' | 'details'>> {
  return inTemporaryFolder(async (folder) => {
    const { server, address } = await servePages();
    new WebSocketServer({ server }).on('connection', (socket) => {
      socket.on('message', (data) => socket.send(answer(data.toString())));
    });
    const { program, connect } = startBareBrowser(folder, address);
    try {
      await desktop.shell.context().browser()?.close();
      const [ours = [], plain = []] = await measureDetached(
        [
          async () => findPage(await chromium.connectOverCDP(desktop.address), pageAddress),
          async () => findPage(await connect(), address),
        ],
        [request, undefined],
      );
      const compareAt = (share: number) => {
        const [oursMs, plainMs] = [percentile(ours, share), percentile(plain, share)];
        const text = `ours ${oursMs.toFixed(2)} ms, plain ${plainMs.toFixed(2)} ms`;
        return { ratio: oursMs / plainMs, text };
      };
      // The tail is too noisy to be the result.
      const [median, tail] = [compareAt(0.5), compareAt(0.99)];
      const details = [
        `99th percentile: ${tail.text} (${tail.ratio.toFixed(2)})`,
        `median: ${median.text}`,
      ];
      return { ratio: median.ratio, details };
    } finally {
      await endProgram(program);
      server.close();
    }
  });
}

/**
 * The round-trip times in each page. An attached debugger is notified of every socket message, which
 * distorts them, so the pages run detached and alternate on a shared schedule.
 */
async function measureDetached(
  openers: (() => Promise<Page>)[],
  requests: (string | undefined)[],
): Promise<number[][]> {
  const visit = async <T>(open: () => Promise<Page>, work: (page: Page) => Promise<T>) => {
    const page = await open();
    const result = await work(page);
    await page.context().browser()?.close();
    return result;
  };
  const warmUpStart = Date.now();
  for (const [turn, open] of openers.entries()) {
    await visit(open, (page) =>
      page.evaluate(`(${warmUp})(${requestsPerRound}, ${requests[turn]})`),
    );
  }
  // The next visits do less than these did, however busy the machine is.
  const firstTurn = Date.now() + 2 * (Date.now() - warmUpStart);
  const everyMs = openers.length * turnMs;
  for (const [turn, open] of openers.entries()) {
    const turns = { start: firstTurn + turn * turnMs, everyMs, rounds };
    await visit(open, (page) => page.evaluate(takeTurns, turns));
  }
  if (Date.now() > firstTurn) throw new Error('The pages took too long to get ready.');
  await sleep(firstTurn + rounds * everyMs - Date.now());
  const measured: number[][] = [];
  for (const open of openers) measured.push(await visit(open, (page) => page.evaluate(readTimes)));
  return measured;
}

/** Interpolates within one step of the coarse clock, assuming an even spread. */
function percentile(times: number[], share: number): number {
  const steps = times.map((time) => Math.round(time / clockStepMs)).sort((one, two) => one - two);
  const rank = share * steps.length;
  const step = steps[Math.floor(rank)] ?? 0;
  const within = (rank - steps.indexOf(step)) / steps.filter((other) => other === step).length;
  return (step - 0.5 + within) * clockStepMs;
}

// The rest runs in the pages.

type MeasuredPage = typeof globalThis & {
  timeRound(): Promise<number[]>;
  times: Promise<number[]>;
};

async function warmUp(requestsPerRound: number, request?: () => Promise<unknown>): Promise<void> {
  const page = globalThis as MeasuredPage;
  const roundTrip = request ?? (await openSocket());
  page.timeRound = async () => {
    const times: number[] = [];
    for (let count = 0; count < requestsPerRound; count++) {
      const sentAt = performance.now();
      await roundTrip();
      times.push(performance.now() - sentAt);
    }
    return times;
  };
  await page.timeRound();

  async function openSocket(): Promise<() => Promise<unknown>> {
    const socket = new WebSocket(`ws://${location.host}/`);
    await new Promise((resolve) => {
      socket.onopen = resolve;
    });
    return () =>
      new Promise((resolve) => {
        socket.onmessage = ({ data }) => resolve(data);
        socket.send('light');
      });
  }
}

/** Schedules the rounds and returns before the first one. */
function takeTurns({ start, everyMs, rounds }: Record<'start' | 'everyMs' | 'rounds', number>) {
  const page = globalThis as MeasuredPage;
  page.times = measure();

  async function measure(): Promise<number[]> {
    const times: number[] = [];
    for (let round = 0; round < rounds; round++) {
      const delayMs = start + round * everyMs - Date.now();
      await new Promise((resolve) => setTimeout(resolve, delayMs));
      times.push(...(await page.timeRound()));
    }
    return times;
  }
}

function readTimes(): Promise<number[]> {
  return (globalThis as MeasuredPage).times;
}
