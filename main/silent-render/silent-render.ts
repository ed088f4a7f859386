// Runs an app in a hidden page for a bounded time and reports its errors and console output.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page, Session } from '@kivostrell/desktop-runtime/interface';
import { randomSuffix } from '@kivostrell/node-kit/atomic-write';
import { setLoadAwareTimeout } from '@kivostrell/node-kit/load-aware-timeout';
import type { SilentRenderOutcome, SilentRenderResult } from '../../contracts/ipc/silent-render.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { appAddress, isAddressOfApp } from '../app-content/address.ts';
import { serveAppContent } from '../app-content/app-content.ts';
import { resolveProbedFolder } from '../app-content/served-folder.ts';
import { isPreinstallProbeAppId, sanitizeAppId } from '../app-home/app-paths.ts';
import { appViewPorts } from '../app-views/ports.ts';
import { getDesktop } from '../core/desktop.ts';
import { getFlags } from '../core/flags.ts';
import { findStagingSession } from '../ephemeral/partitions.ts';
import { assignPageToApp } from '../ipc/callers.ts';
import { type Caller, handle, receive } from '../ipc/registry.ts';
import { getLogFacade } from '../logs/services.ts';
import { RenderReport } from './render-report.ts';
import { renderTimeout } from './render-timeout.ts';

/** Gives errors that follow the load event time to arrive. */
const READY_DELAY_MS = 80;

const pendingRenders = new Set<PendingRender>();

export async function renderAppSilently(
  requestedId: string,
  timeoutMs = renderTimeout(),
): Promise<SilentRenderResult> {
  const appId = sanitizeAppId(requestedId);
  const bridges = await Promise.all(appViewPorts.bridges.map((build) => build()));
  const entryFile = join(resolveProbedFolder(appId), 'index.html');
  if (!existsSync(entryFile)) {
    const report = new RenderReport();
    report.addLoadFailure(`index.html not found at ${entryFile}`);
    return report.toResult('load_failed');
  }
  const session = findStagingSession(appId) ?? openSession(appId);
  const page = getDesktop().createHiddenPage({ session, bridges, removesServiceWorkers: true });
  return new PendingRender(appId, page, timeoutMs).result;
}

export function registerSilentRenderIPC(): void {
  handle('silent-render:run', async (appId, timeoutMs) => {
    if (!getFlags().SILENT_COMPILE_LOOP) throw new Error('SILENT_COMPILE_LOOP flag is off');
    return { ok: true, result: await renderAppSilently(appId, renderTimeout(timeoutMs)) };
  });
  const apps = ['app'] as const;
  receive('silent-render:ready', (caller) => renderOf(caller)?.settle('ready'), apps);
  receive('silent-render:timeout', (caller) => renderOf(caller)?.timeOut(), apps);
  receive('silent-render:error', (caller, error) => renderOf(caller)?.report.addError(error), apps);
  receive('silent-render:console', (caller, row) => renderOf(caller)?.report.addConsole(row), apps);
}

/** For quitting: the callers of pending renders get no answer. */
export function disposeSilentRender(): void {
  for (const render of pendingRenders) render.dispose();
}

/** In memory, so that a render never changes the web storage of the app's own view. */
function openSession(appId: string): Session {
  const suffix = isPreinstallProbeAppId(appId) ? `-${appId}-${randomSuffix()}` : '';
  const session = getDesktop().session(`silent-render${suffix}`);
  serveAppContent(session, { resolveFolder: resolveProbedFolder });
  return session;
}

function renderOf({ frameId }: Caller): PendingRender | undefined {
  return pendingRenders.values().find(({ page }) => page.frames.some(({ id }) => id === frameId));
}

class PendingRender {
  readonly report = new RenderReport();
  readonly page: Page;
  readonly #appId: string;
  readonly #answer = Promise.withResolvers<SilentRenderResult>();
  readonly result = this.#answer.promise;
  readonly #cleanUps: (() => void)[];

  constructor(appId: string, page: Page, timeoutMs: number) {
    this.#appId = appId;
    this.page = page;
    pendingRenders.add(this);
    this.#cleanUps = [
      setLoadAwareTimeout(() => this.timeOut(), timeoutMs),
      // Its partition lets no request out either.
      assignPageToApp(page.id, appId, isPreinstallProbeAppId(appId)),
      ...this.#listen(),
    ];
    page.setMuted(true);
    page.decideNavigation((url) => isAddressOfApp(appId, url));
    page.load(appAddress(appId)).then(
      () => setTimeout(() => this.settle('ready'), READY_DELAY_MS),
      (error) => {
        // A crash rejects the load before its event names the reason.
        if (/has crashed/.test(messageOf(error))) return;
        this.#fail('timeout', `loading the file threw: ${messageOf(error)}`);
      },
    );
  }

  timeOut(): void {
    this.report.suspectLoop();
    this.settle('timeout');
  }

  settle(outcome: SilentRenderOutcome): void {
    if (!pendingRenders.has(this)) return;
    this.dispose();
    if (!isPreinstallProbeAppId(this.#appId)) {
      for (const sample of this.report.samples) getLogFacade().runtimeError(this.#appId, sample);
    }
    this.#answer.resolve(this.report.toResult(outcome));
  }

  dispose(): void {
    pendingRenders.delete(this);
    for (const cleanUp of this.#cleanUps) cleanUp();
    this.page.destroy();
  }

  #listen(): (() => void)[] {
    const { page, report } = this;
    return [
      page.on('console', ({ level, text, source, line }) => {
        report.addConsole({ level: level === 'debug' ? 'log' : level, text });
        if (level === 'error') {
          report.addError({ kind: 'js_error', message: text, url: source, line });
        }
      }),
      page.on('bridge-failed', ({ message, stack }) =>
        report.addError({
          kind: 'js_error',
          message: `app bridge script failed: ${message}`,
          stack,
        }),
      ),
      page.on('load-failed', ({ url, code, isTopFrame }) => {
        const problem = `load failed: ${url} (code=${code})`;
        // One dead iframe doesn't make the app a broken one.
        if (isTopFrame) this.#fail('timeout', problem);
        else report.addLoadFailure(`silent-render ${problem}`);
      }),
      page.on('crashed', ({ reason }) => this.#fail('kill', `renderer gone: ${reason}`)),
      page.on('destroyed', () => queueMicrotask(() => this.#fail('kill', 'renderer gone: closed'))),
    ];
  }

  #fail(outcome: SilentRenderOutcome, problem: string): void {
    if (!pendingRenders.has(this)) return;
    this.report.addLoadFailure(`silent-render ${problem}`);
    this.settle(outcome);
  }
}
