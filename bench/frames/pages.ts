// The two pages that a text streams into: the shell page with a scripted desktop behind it, and a
// bare page that only appends text.
import { createReadStream, existsSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';

const buildFolder =
  process.env.KIVOSTRELL_BENCH_PAGES ??
  fileURLToPath(new URL('../../build/pages', import.meta.url));
const contentTypes: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.woff2': 'font/woff2',
};

interface ShellOptions {
  /** What the page finds in its local storage. */
  storage?: Record<string, string>;
  width?: number;
}

export interface BenchPages {
  openShell(options?: ShellOptions): Promise<Page>;
  openBare(): Promise<Page>;
  close(): Promise<void>;
}

export async function openBenchPages(): Promise<BenchPages> {
  const server = createServer((request, response) => {
    const path = request.url === '/' ? '/index.html' : (request.url ?? '');
    const file = `${buildFolder}${path.split('?')[0]}`;
    if (!existsSync(file)) return response.writeHead(404).end();
    response.writeHead(200, { 'content-type': contentTypes[extname(file)] ?? 'text/plain' });
    createReadStream(file).pipe(response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const browser: Browser = await chromium.launch({
    executablePath: process.env.KIVOSTRELL_BROWSER ?? '/usr/bin/chromium',
    args: ['--no-sandbox'],
  });
  const newPage = (width = 1200) => browser.newPage({ viewport: { width, height: 800 } });
  return {
    openShell: async ({ storage = {}, width } = {}) => {
      const page = await newPage(width);
      await page.addInitScript(scriptDesktop);
      await page.addInitScript((items) => {
        for (const [key, value] of Object.entries(items)) localStorage.setItem(key, value);
      }, storage);
      await page.goto(`http://127.0.0.1:${port}/`);
      await page.locator('textarea').waitFor();
      return page;
    },
    openBare: async () => {
      const page = await newPage();
      await page.setContent(
        '<body style="margin:0"><div id="box" style="height:800px;overflow:auto"><pre style="white-space:pre-wrap;font:16px/1.7 sans-serif"></pre></div>',
      );
      return page;
    },
    close: async () => {
      await browser.close();
      server.closeAllConnections();
      server.close();
    },
  };
}

/** A desktop whose engine says what the page is told to say. Runs inside the page. */
function scriptDesktop(): void {
  const page = globalThis as unknown as {
    desktopAPI: object;
    speak(text: string): void;
    endRun(): void;
  };
  let run: Record<string, unknown> = {};
  let listen: (event: object) => void = () => {};
  let seq = 0;
  const send = (event: object) => listen({ ...run, ...event, seq: ++seq });
  page.desktopAPI = {
    kivoagentGetEnvModelConfig: async () => ({ provider: 'openai', model: 'm', hasApiKey: true }),
    kivoagentStart: async () => ({ ok: true }),
    kivoagentRun: async ({ runId, routeAgentId, appId, op }: Record<string, unknown>) => {
      run = { runId, routeAgentId, routeAppId: appId, routeOp: op };
      seq = 0;
    },
    onKivoAgentEvent: (listener: typeof listen) => {
      listen = listener;
      return () => {};
    },
  };
  page.speak = (text) => send({ type: 'delta', text });
  page.endRun = () => send({ type: 'run_ended', reason: 'completed', finalText: '' });
}
