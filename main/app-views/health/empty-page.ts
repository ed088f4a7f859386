// A page that throws at start often leaves nothing on the screen. The user is then told of a crash
// instead of looking at an empty view.
import { callSource } from '@kivostrell/desktop-runtime';
import { pushToShell } from '../../ipc/push.ts';
import { appendSandboxRuntimeTrace } from '../../logs/sandbox-trace.ts';
import type { ViewCompanion } from '../companion.ts';
import { logDiagnostic } from '../journal.ts';
import type { KivoAppViewManager } from '../manager.ts';
import type { AppViewEntry } from '../view-entry.ts';

/** Time for a page to render in spite of an error. */
const SETTLE_MS = 2_000;
const REASON = 'runtime_exception_empty_root_crash_overlay';

export function watchForEmptyPage(manager: KivoAppViewManager, entry: AppViewEntry): ViewCompanion {
  const { appId, page, wcSafe } = entry;
  /** The current document's first error that has not been judged yet. */
  let pendingError: string | undefined;
  let isReported = false;
  let timer: NodeJS.Timeout | undefined;

  wcSafe.on('navigated', ({ isSamePage }) => {
    if (isSamePage) return;
    pendingError = undefined;
    isReported = false;
  });
  wcSafe.on('console', ({ level, text }) => {
    if (level !== 'error' || isReported || pendingError !== undefined) return;
    pendingError = text.slice(0, 500);
    scheduleCheck();
  });
  // An error in a hidden view is judged when the user comes to it.
  return { onShown: scheduleCheck, dispose: () => clearTimeout(timer) };

  function scheduleCheck(): void {
    clearTimeout(timer);
    if (pendingError !== undefined) timer = setTimeout(check, SETTLE_MS).unref();
  }

  async function check(): Promise<void> {
    const message = pendingError;
    if (message === undefined) return;
    const log = (action: string) => logDiagnostic('runtime_exception', { appId, action, message });
    if (manager.surfaces.active !== entry) return log('skip_not_main_slot');
    if (page.isLoading) return scheduleCheck();
    log('runtime_crash_overlay_probe');
    const isEmpty = await page.run<boolean>(callSource(showsNothing)).catch(() => false);
    if (pendingError !== message || !manager.isCurrent(entry)) return;
    pendingError = undefined;
    if (!isEmpty) return;

    isReported = true;
    // The next load must not merely show this page again.
    entry.source = undefined;
    log('crash_overlay');
    appendSandboxRuntimeTrace(appId, 'runtime_diagnostic', 'crash_overlay', 'error', {
      reason: REASON,
      message,
    });
    pushToShell('kivo:app-crashed', { appId, reason: REASON, exitCode: 0 });
  }
}

/** Runs in the page. */
function showsNothing(): boolean {
  const { body } = document;
  if (!body) return true;
  if (body.innerText.trim() !== '') return false;
  return ![...body.querySelectorAll('*')].some((element) => {
    const { width, height } = element.getBoundingClientRect();
    const isFrameworkRoot = element.parentElement === body && element.matches('div:empty');
    return width > 0 && height > 0 && !isFrameworkRoot;
  });
}
