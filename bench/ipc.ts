// A request of the shell page and its reply from the main process, against a bare WebSocket between
// a page and a Node program. One request waits for the one before, as a click waits for its answer.
// Part of what ours takes longer keeps others out: only the bridge's own world holds the line, not
// the page, and it is encrypted. Each takes about 0.02 ms.
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { endProgram, openDesktop } from '../testing/desktop-driver.ts';
import { findPage, servePages, startBareBrowser } from './bare-browser.ts';
import type { Measured } from './in-turns.ts';
import { inTemporaryFolder } from './sample-app.ts';

const rounds = 15;
const requestsPerRound = 500;
/** Longer than a round takes, so that only one page is busy at a time. */
const turnMs = 600;
/** How exactly a page can tell the time. */
const clockStepMs = 0.1;

export default function measureIpc(): Promise<Measured> {
  return inTemporaryFolder(async (folder) => {
    const { server, address } = await servePages();
    new WebSocketServer({ server }).on('connection', (socket) => {
      socket.on('message', (data) => socket.send(data.toString()));
    });
    const desktop = await openDesktop();
    const { program, connect } = startBareBrowser(join(folder, 'plain'), address);
    try {
      await desktop.shell.context().browser()?.close();
      const [ours = [], plain = []] = await measureUnwatched([
        async () => findPage(await chromium.connectOverCDP(desktop.address), 'kivoshell'),
        async () => findPage(await connect(), address),
      ]);
      const details = ['median', '99th percentile'].map(
        (name, i) => `${name}: ours ${ours[i]?.toFixed(2)} ms, plain ${plain[i]?.toFixed(2)} ms`,
      );
      const ratio = Math.max(...ours.map((time, i) => time / (plain[i] ?? 0)));
      return { goal: 1.3, ratio, details };
    } finally {
      await Promise.all([desktop.close(), endProgram(program)]);
      server.close();
    }
  });
}

/**
 * The median and the 99th percentile in each page. A test runner hears of every message of a socket,
 * and our main process would have to pass that on: so the pages take turns by the clock, alone.
 */
async function measureUnwatched(openers: (() => Promise<Page>)[]): Promise<number[][]> {
  const visit = async <T>(open: () => Promise<Page>, work: (page: Page) => Promise<T>) => {
    const page = await open();
    const result = await work(page);
    await page.context().browser()?.close();
    return result;
  };
  const everyMs = openers.length * turnMs;
  const firstTurn = Date.now() + 3000;
  for (const [turn, open] of openers.entries()) {
    const turns = { start: firstTurn + turn * turnMs, everyMs, rounds, requestsPerRound };
    await visit(open, (page) => page.evaluate(takeTurns, turns));
  }
  if (Date.now() > firstTurn) throw new Error('The pages took too long to get ready.');
  await sleep(firstTurn + rounds * everyMs - Date.now());
  const measured: number[][] = [];
  for (const open of openers) {
    const times = await visit(open, (page) => page.evaluate(readTimes));
    measured.push([0.5, 0.99].map((share) => percentile(times, share)));
  }
  return measured;
}

/** Equal readings of the coarse clock stand for times spread evenly over one step. */
function percentile(times: number[], share: number): number {
  const steps = times.map((time) => Math.round(time / clockStepMs)).sort((one, two) => one - two);
  const rank = share * steps.length;
  const step = steps[Math.floor(rank)] ?? 0;
  const within = (rank - steps.indexOf(step)) / steps.filter((other) => other === step).length;
  return (step - 0.5 + within) * clockStepMs;
}

// These two run in the pages.

type MeasuredPage = typeof globalThis & {
  desktopAPI?: { getSystemTheme(): Promise<unknown> };
  times: Promise<number[]>;
};

interface Turns {
  start: number;
  everyMs: number;
  rounds: number;
  requestsPerRound: number;
}

/** Answers before the first turn. */
async function takeTurns({ start, everyMs, rounds, requestsPerRound }: Turns): Promise<void> {
  const page = globalThis as MeasuredPage;
  const { desktopAPI } = page;
  const ask = desktopAPI ? () => desktopAPI.getSystemTheme() : await openSocket();
  // The first requests load and compile.
  await timeRequests();
  page.times = measure();

  async function measure(): Promise<number[]> {
    const times: number[] = [];
    for (let round = 0; round < rounds; round++) {
      const delayMs = start + round * everyMs - Date.now();
      await new Promise((resolve) => setTimeout(resolve, delayMs));
      times.push(...(await timeRequests()));
    }
    return times;
  }

  async function timeRequests(): Promise<number[]> {
    const times: number[] = [];
    for (let request = 0; request < requestsPerRound; request++) {
      const asked = performance.now();
      await ask();
      times.push(performance.now() - asked);
    }
    return times;
  }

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

function readTimes(): Promise<number[]> {
  return (globalThis as MeasuredPage).times;
}
