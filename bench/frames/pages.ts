// The two pages that a text streams into: the shell page with a scripted desktop behind it, and a
// bare page that only appends text.
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { chromium, type Page } from 'playwright-core';
import { WAIT_TIMEOUT_MS } from '../../testing/timeouts.ts';
import { servePages } from '../bare-browser.ts';

export interface Conversation {
  title: string;
  messages: { role: 'user' | 'assistant'; content: string }[];
}

interface ShellOptions {
  /** The sessions that the engine lists; the first one is open. */
  conversations?: Conversation[];
}

export interface BenchPages {
  openShell(options?: ShellOptions): Promise<Page>;
  openBare(): Promise<Page>;
  close(): Promise<void>;
}

export async function openBenchPages(): Promise<BenchPages> {
  // Set the variable to benchmark another build of the pages.
  const { server, address } = await servePages(process.env.KIVOSTRELL_BENCH_PAGES);
  const browser = await chromium.launch({
    executablePath: findBrowser(process.env.KIVOSTRELL_BROWSER),
  });
  const newPage = async () => {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } });
    page.setDefaultTimeout(WAIT_TIMEOUT_MS);
    return page;
  };
  return {
    openShell: async ({ conversations = [] } = {}) => {
      const page = await newPage();
      await page.addInitScript(scriptDesktop, conversations);
      await page.addInitScript("localStorage.setItem('kivostrell-privacy-accepted', 'yes')");
      await page.goto(address);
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

/** A fake `desktopAPI` whose engine streams what `streamText` is given. Runs inside the page. */
function scriptDesktop(conversations: Conversation[]): void {
  const page = globalThis as unknown as {
    desktopAPI: object;
    streamText(text: string): void;
    askUser(title: string, ...choices: string[]): void;
    failRun(code: string): void;
    endRun(): void;
  };
  let run: Record<string, unknown> = {};
  let listen: (event: object) => void = () => {};
  let seq = 0;
  const send = (event: object) => listen({ ...run, ...event, seq: ++seq });
  // With a model connected before, the engine starts by itself.
  if (conversations.length > 0) localStorage.setItem('kivostrell-onboarding-phase', 'working');
  const sessions = conversations.map(({ title }) => ({ sessionId: title, title, archived: false }));
  let activeSessionId = sessions[0]?.sessionId ?? null;
  page.desktopAPI = {
    kivoagentSessionList: async () => ({ sessions, activeSessionId }),
    kivoagentSessionSwitch: async (_appId: string, id: string) => {
      activeSessionId = id;
      return { ok: true };
    },
    kivoagentSessionHistory: async (_appId: string, id: string) => ({
      ok: true,
      messages: conversations.find(({ title }) => title === id)?.messages,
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
  page.streamText = (text) => send({ type: 'delta', text });
  page.askUser = (title, ...labels) => {
    const choices = labels.map((label) => ({ id: label, label }));
    send({ type: 'input_request', inputId: 'question', kind: 'single_choice', title, choices });
  };
  page.failRun = (code) => {
    send({ type: 'error', error: 'connect ECONNREFUSED', code, recoverable: true });
    send({ type: 'run_ended', reason: 'error', finalText: '' });
  };
  page.endRun = () => send({ type: 'run_ended', reason: 'completed', finalText: '' });
}
