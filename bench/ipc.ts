// A request of the shell page and its reply from the main process, against a bare WebSocket between
// a page and a Node program. One request waits for the one before, as a click waits for its answer.
// What ours takes longer goes into the encryption that the browser demands of a secure page, and
// into the copies between the page's world and that of its bridge.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { endProgram, openDesktop } from '../testing/desktop-driver.ts';
import { findPage, servePages, startBareBrowser } from './bare-browser.ts';
import type { Measured } from './in-turns.ts';
import { inTemporaryFolder } from './sample-app.ts';

const rounds = 15;
const requestsPerRound = 500;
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
      const ways: { page: Page; times: number[] }[] = [
        { page: desktop.shell, times: [] },
        { page: findPage(await connect(), address), times: [] },
      ];
      await ways[0]?.page.evaluate(askMainProcess);
      await ways[1]?.page.evaluate(askBareSocket);
      for (let round = 0; round <= rounds; round++) {
        for (const { page, times } of ways) {
          const took = await page.evaluate(timeRequests, requestsPerRound);
          // The first round loads and compiles.
          if (round > 0) times.push(...took);
        }
      }
      const [ours = [], plain = []] = ways.map(({ times }) =>
        [0.5, 0.99].map((share) => percentile(times, share)),
      );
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

/** Equal readings of the coarse clock stand for times spread evenly over one step. */
function percentile(times: number[], share: number): number {
  const steps = times.map((time) => Math.round(time / clockStepMs)).sort((one, two) => one - two);
  const rank = share * steps.length;
  const step = steps[Math.floor(rank)] ?? 0;
  const within = (rank - steps.indexOf(step)) / steps.filter((other) => other === step).length;
  return (step - 0.5 + within) * clockStepMs;
}

// These three run in the pages.

type Asking = typeof globalThis & { ask: () => Promise<unknown> };

function askMainProcess(): void {
  type Api = { desktopAPI: { getSystemTheme: () => Promise<unknown> } };
  const { desktopAPI } = globalThis as unknown as Api;
  (globalThis as Asking).ask = () => desktopAPI.getSystemTheme();
}

async function askBareSocket(): Promise<void> {
  const socket = new WebSocket(`ws://${location.host}/`);
  await new Promise((resolve) => {
    socket.onopen = resolve;
  });
  (globalThis as Asking).ask = () =>
    new Promise((resolve) => {
      socket.onmessage = ({ data }) => resolve(data);
      socket.send('light');
    });
}

async function timeRequests(count: number): Promise<number[]> {
  const times: number[] = [];
  for (let request = 0; request < count; request++) {
    const start = performance.now();
    await (globalThis as Asking).ask();
    times.push(performance.now() - start);
  }
  return times;
}
