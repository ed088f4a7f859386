import { setLoadAwareTimeout } from '@kivostrell/node-kit/load-aware-timeout';
import { trackEvent } from '../../logs/analytics.ts';
import type { ViewCompanion } from '../companion.ts';
import { logDiagnostic } from '../journal.ts';
import type { KivoAppViewManager } from '../manager.ts';
import { PAGE_TIMEOUT_MS } from '../timeouts.ts';
import type { AppViewEntry } from '../view-entry.ts';

/** A page that is reported as hung gets this much longer to answer. */
const HANG_GRACE_MS = PAGE_TIMEOUT_MS / 2;

/** Starts a recovery when the view's page crashes, disappears, hangs or ends on an error page. */
export function watchForLoss(manager: KivoAppViewManager, entry: AppViewEntry): ViewCompanion {
  const { appId, page, wcSafe } = entry;
  let endGrace = () => {};

  wcSafe.on('crashed', ({ reason, exitCode }) => {
    if (!manager.isCurrent(entry)) {
      logDiagnostic('stale_webcontents_event_ignored', {
        appId,
        event: 'render-process-gone',
        viewWebContentsId: page.id,
        currentWebContentsId: manager.getViewEntry(appId)?.page.id,
        reason,
        exitCode,
      });
      return;
    }
    trackEvent('app_crash', { type: 'renderer_process_gone', appId, reason, exitCode });
    manager.recovery.recover({ appId, reason, exitCode });
  });
  // Deferred: the page is still in the middle of its teardown.
  wcSafe.on('destroyed', () =>
    queueMicrotask(() => {
      if (manager.isCurrent(entry))
        manager.recovery.recover({ appId, reason: 'gone', exitCode: 0 });
    }),
  );
  wcSafe.on('unresponsive', () => {
    console.warn(`[KivoAppView] renderer UNRESPONSIVE appId=${appId}`);
    endGrace();
    endGrace = setLoadAwareTimeout(() => {
      console.warn(`[KivoAppView] unresponsive timeout for ${appId} — driving recovery`);
      trackEvent('app_crash', { type: 'renderer_unresponsive', appId });
      manager.recovery.recover({ appId, reason: 'unresponsive', exitCode: 0 });
    }, HANG_GRACE_MS);
  });
  wcSafe.on('responsive', () => endGrace());
  wcSafe.on('load-failed', ({ url, code, isTopFrame }) => {
    if (!isTopFrame || code === 'ERR_ABORTED' || manager.loader.isLoading(appId)) return;
    manager.loader.replaceFailedPage(entry, url, new Error(code)).catch(() => {});
  });
  const stopWatching = page.watchForHangs(PAGE_TIMEOUT_MS);

  return {
    dispose() {
      stopWatching();
      endGrace();
    },
  };
}
