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

export interface Talk {
  title: string;
  messages: { role: 'user' | 'assistant'; content: string }[];
}

interface ShellOptions {
  /** What the engine has in its list of sessions; the first one is open. */
  talks?: Talk[];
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
  const newPage = () => browser.newPage({ viewport: { width: 1200, height: 800 } });
  return {
    openShell: async ({ talks = [] } = {}) => {
      const page = await newPage();
      await page.addInitScript(scriptDesktop, talks);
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
function scriptDesktop(talks: Talk[]): void {
  const page = globalThis as unknown as {
    desktopAPI: object;
    speak(text: string): void;
    endRun(): void;
  };
  let run: Record<string, unknown> = {};
  let listen: (event: object) => void = () => {};
  let seq = 0;
  const send = (event: object) => listen({ ...run, ...event, seq: ++seq });
  // With a model connected before, the engine starts by itself.
  if (talks.length > 0) localStorage.setItem('kivostrell-onboarding-phase', 'working');
  const sessions = talks.map(({ title }) => ({ sessionId: title, title, archived: false }));
  let activeSessionId = sessions[0]?.sessionId ?? null;
  page.desktopAPI = {
    kivoagentSessionList: async () => ({ sessions, activeSessionId }),
    kivoagentSessionSwitch: async (_appId: string, id: string) => {
      activeSessionId = id;
      return { ok: true };
    },
    kivoagentSessionHistory: async (_appId: string, id: string) => ({
      ok: true,
      messages: talks.find(({ title }) => title === id)?.messages,
    }),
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
