// One operation's access to a web page: page scripts with a time limit, ended early by a dialog.
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { messageOf } from '../../contracts/message-of.ts';
import {
  type BrowserCdpSession,
  type CdpSessionOptions,
  withCdpSession,
} from '../page-debugger/cdp-session.ts';
import { dialogsOf } from './dialog-watcher.ts';
import { DEFAULT_TIMEOUT_MS, MAX_NODE_TEXT_CHARS } from './limits.ts';
import { createPresses, type Press } from './page-scripts/press.ts';
import { createRefs } from './page-scripts/refs.ts';

const POLL_INTERVAL_MS = 100;

/** The first argument of the page scripts that deal with refs. */
export const REFS = callSource(createRefs, MAX_NODE_TEXT_CHARS);
/** An argument of those that press, or enter something. */
export const PRESSES = callSource(createPresses);

interface ScriptOptions {
  /** Accepts `await` outside functions, as the console of a browser does. */
  replMode?: boolean;
  /** The browser stops the script before it changes or sends anything. */
  throwOnSideEffect?: boolean;
  awaitPromise?: boolean;
  /** Gives the script the page's own variables and functions, which can pass its texts on to the site. */
  inPageWorld?: boolean;
}

export interface PageDriver {
  page: Page;
  session: BrowserCdpSession;
  run<T>(script: string, options?: ScriptOptions): Promise<T>;
  /** Call it before a change to the page. Waits until the user has stopped typing there. */
  beforeWrite(change?: { text?: string | undefined; press?: Press | undefined }): Promise<void>;
}

interface Evaluation<T> {
  result: { value: T };
  exceptionDetails?: { text?: string; exception?: { description?: string; value?: unknown } };
}

/** The session closes with the operation, so work that a dialog has interrupted sends no more. */
export function drivePage<T>(
  page: Page,
  options: CdpSessionOptions,
  work: (driver: PageDriver) => Promise<T>,
): Promise<T> {
  return withCdpSession(
    page,
    { timeoutMs: DEFAULT_TIMEOUT_MS, domains: [], ...options },
    (session) =>
      dialogsOf(page).race(() =>
        work({
          page,
          session,
          run: (script, options) => evaluate(page, session, script, options),
          beforeWrite: async () => {},
        }),
      ),
  );
}

async function evaluate<T>(
  page: Page,
  session: BrowserCdpSession,
  expression: string,
  { inPageWorld, ...options }: ScriptOptions = {},
): Promise<T> {
  // Strict functions are hidden from the page's event handlers, which are called by them.
  const world = !inPageWorld && {
    expression: `'use strict';\n${expression}`,
    contextId: await openIsolatedWorld(page, session),
  };
  const { result, exceptionDetails } = await session.send<Evaluation<T>>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
    ...options,
    ...world,
  });
  if (!exceptionDetails) return result.value;
  const { exception, text } = exceptionDetails;
  const detail = exception?.description?.split('\n    at ')[0] ?? exception?.value ?? text;
  throw new Error(`CDP_COMMAND_FAILED: ${detail}`);
}

const worlds = new WeakMap<Page, { loaderId: string; contextId: number }>();

/**
 * The context has the page's elements, but variables and functions of its own. These last as long as the
 * document, also for later operations.
 */
async function openIsolatedWorld(page: Page, session: BrowserCdpSession): Promise<number> {
  const { frameTree } = await session.send<{
    frameTree: { frame: { id: string; loaderId: string } };
  }>('Page.getFrameTree');
  const { id: frameId, loaderId } = frameTree.frame;
  const world = worlds.get(page);
  if (world?.loaderId === loaderId) return world.contextId;
  const { executionContextId: contextId } = await session.send<{ executionContextId: number }>(
    'Page.createIsolatedWorld',
    { frameId, worldName: 'agent' },
  );
  worlds.set(page, { loaderId, contextId });
  return contextId;
}

/** The script's document was replaced while the script ran. */
export const isDocumentGone = (error: unknown) =>
  /navigated or closed|context was destroyed|Cannot find context|Promise was collected/.test(
    messageOf(error),
  );

/** Repeats the attempt until it is done or time is up, and returns its last result. */
export async function poll<T>(
  attempt: () => T | Promise<T>,
  isDone: (result: T) => boolean,
  timeoutMs: number,
  intervalMs = POLL_INTERVAL_MS,
): Promise<T> {
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    const result = await attempt();
    if (isDone(result) || performance.now() >= deadline) return result;
    await sleep(intervalMs);
  }
}
