// Creations and a one-line edit on the whole desktop with a scripted model, against what cannot be
// avoided: starting Node, writing the files and loading the page. The time from the model's last word
// to the verdict of the self-test has a goal of its own, which holds on an idle machine.
// This design misses three goals, two of them because each step is a `kivoapp` process that loads its own modules.
// Before the first request, two of them start in turn, and the second loads the engine, the schema
// library and the model client. Before the preview, a third loads the checks, and the install waits
// for a trial load in a new sandbox, which watches the page for errors and is then torn down. The bytes
// of an edit include the tools' schemas (4 KB a call), which the baseline does without.
import { execFileSync } from 'node:child_process';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { previewUrl } from '../contracts/authoring/preview-address.ts';
import { readRunEvents } from '../contracts/authoring/run-events.ts';
import { bearerHeader, type ServerAccess } from '../contracts/authoring/server-routes.ts';
import { renderRunGuides } from '../packages/kivostrell-cli/src/guides.ts';
import { openApp } from '../testing/app-views.ts';
import { counterPage, editPage, runRequest, writePage } from '../testing/authoring-script.ts';
import { type OpenDesktop, openDesktop } from '../testing/desktop-driver.ts';
import { type ModelTurn, startModelServer } from '../testing/model-server.ts';
import { servePages, startBareBrowser } from './bare-browser.ts';
import type { BenchmarkResult } from './compare.ts';

interface Bench {
  desktop: OpenDesktop;
  server: ServerAccess;
  /** A tab of a second browser, in place of the creation screen's preview frame. */
  tab: Page;
  plainPageUrl: string;
}

/** Milliseconds, by the name of a hop or a baseline. */
type Timings = Record<string, number>;

const rounds = 3;
const verdictGoalMs = 6_000;
const painted = `new Promise((resolve) =>
  new PerformanceObserver(resolve).observe({ type: 'paint', buffered: true })).then(() => {})`;

export default async function measureAuthoring(): Promise<BenchmarkResult> {
  const desktop = await openDesktop();
  const browser = startBareBrowser(join(desktop.home, 'bare-profile'), 'about:blank');
  try {
    const server = (await desktop.call('ensureSdkIframeServer')) as ServerAccess;
    const { address: plainPageUrl } = await servePages(desktop.home);
    const tab = await (await browser.connect()).newPage();
    const bench = { desktop, server, tab, plainPageUrl };
    // The first creation warms the compile caches.
    await timeCreation(bench, 'app.local.bench-edit');
    const samples: Timings[] = [];
    for (let round = 0; round < rounds; round++) {
      const creation = await timeCreation(bench, `app.local.bench-${round}`);
      samples.push({ ...creation, ...(await timeBaselines(bench)) });
    }
    return report(samples, await measureEdit(bench, 'app.local.bench-edit'));
  } finally {
    browser.program.kill();
    await desktop.close();
  }
}

function report(samples: Timings[], edit: Awaited<ReturnType<typeof measureEdit>>) {
  const median = (name: string) =>
    samples.map((sample) => sample[name] ?? 0).sort((a, b) => a - b)[rounds >> 1] ?? 0;
  const nodeStart = median('empty Node start');
  const plainPreview = nodeStart + median('writing the files') + 2 * median('page load');
  const figures: [name: string, ours: number, plain: number, goal: number][] = [
    ['last byte to painted preview, ms', median('to painted preview'), plainPreview, 2],
    ['last byte to the verdict, ms', median('to the verdict'), verdictGoalMs, 1],
    ['request to first model request, ms', median('prepare and agent start'), 2 * nodeStart, 3],
    ['model calls for a one-line edit', edit.calls, 2, 1.2],
    ['bytes sent for a one-line edit', edit.sentBytes, 2 * edit.contextBytes, 1.2],
  ];
  const details = [
    ...Object.keys(samples[0] ?? {}).map((name) => `${name}: ${median(name).toFixed(0)} ms`),
    ...figures.map(
      ([name, ours, plain, goal]) =>
        `${name}: ${ours.toFixed(0)} against ${plain.toFixed(0)} = ${(ours / plain).toFixed(2)} (goal ${goal})`,
    ),
    'the result is the figure that is furthest above its goal, as a multiple of that goal',
  ];
  const ratio = Math.max(...figures.map(([, ours, plain, goal]) => ours / plain / goal));
  return { ratio, goal: 1, details };
}

/** Runs to the end, and returns when each event first arrived and when the model was called. */
async function run(bench: Bench, appId: string, turns: ModelTurn[]) {
  const at = new Map<string, number>();
  const mark = (name: string) => at.has(name) || at.set(name, performance.now());
  const model = await startModelServer({
    slices: 'events',
    turns: (request, index) => {
      mark('first model request');
      if (index === turns.length - 1) request.closed.then(() => mark('last byte'));
      return turns[index] ?? { status: 400 };
    },
  });
  const body = JSON.stringify(runRequest(model, { appId }));
  mark('request');
  const url = `${bench.server.url}/api/orchestrator-create`;
  const response = await fetch(url, {
    method: 'POST',
    headers: bearerHeader(bench.server.token),
    body,
  });
  for await (const { event, data } of readRunEvents(response)) {
    mark(event);
    if (event === 'cli_text' && data.text.includes('安装更新')) mark('deliver');
    if (event === 'cli_done' && data.outcome !== 'delivered') throw new Error(data.resultText);
    if (event === 'app_preview_ready') {
      await paint(bench.tab, previewUrl(bench.server, appId));
      mark('painted preview');
    }
  }
  await model.close();
  await (await openApp(bench.desktop, appId)).getByRole('heading').waitFor();
  mark('own view');
  const between = (from: string, to: string) => (at.get(to) ?? NaN) - (at.get(from) ?? NaN);
  return { between, requests: model.requests };
}

async function timeCreation(bench: Bench, appId: string): Promise<Timings> {
  const { between } = await run(bench, appId, writePage(counterPage()));
  return {
    'prepare and agent start': between('request', 'first model request'),
    'agent check and exit': between('last byte', 'deliver'),
    'deliver, up to the install': between('deliver', 'app_preview_ready'),
    'preview paint': between('app_preview_ready', 'painted preview'),
    'host check and self-test': between('app_preview_ready', 'app_branch_event'),
    'promotion and seal': between('app_branch_event', 'cli_done'),
    'showing the app': between('cli_done', 'own view'),
    'to painted preview': between('last byte', 'painted preview'),
    'to the verdict': between('last byte', 'app_branch_event'),
    'to own view': between('last byte', 'own view'),
  };
}

async function timeBaselines({ desktop, tab, plainPageUrl }: Bench): Promise<Timings> {
  const time = async (work: () => unknown) => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
  const page = join(desktop.home, 'index.html');
  return {
    'empty Node start': await time(() => execFileSync(process.execPath, ['-e', ''])),
    'writing the files': await time(() => writeFileSync(page, counterPage(), { flush: true })),
    'page load': await time(() => paint(tab, plainPageUrl)),
  };
}

/** Each of the two calls has to carry the guides and the app's files. */
async function measureEdit(bench: Bench, appId: string) {
  const { requests } = await run(bench, appId, editPage('<h1>Counter', '<h1>Tally'));
  const cwd = join(bench.desktop.userData, 'sdk-iframe', 'apps', appId);
  const files = globSync('**/*.*', { cwd }).map((path) => readFileSync(join(cwd, path), 'utf8'));
  return {
    calls: requests.length,
    sentBytes: Buffer.byteLength(requests.map(({ body }) => JSON.stringify(body)).join('')),
    contextBytes: Buffer.byteLength(renderRunGuides() + files.join('')),
  };
}

async function paint(tab: Page, url: string): Promise<void> {
  await tab.goto(url, { waitUntil: 'commit' });
  await tab.evaluate(painted);
}
