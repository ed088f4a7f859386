// Prepares a run's workspace before its agent starts, and reports each step to the run.
import type { DeliveryLedger } from '../../contracts/authoring/delivery-ledger.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import type { LockRetryResult } from '../children/run-cli.ts';
import { type RunReporting, reportHealth } from '../runs/reporting.ts';
import {
  inWorkspaceTurn,
  type PrepareHost,
  type PrepareObserver,
  prepareWorkspace,
} from '../workspace/prepare.ts';

interface PreflightInput<Fingerprint> extends RunReporting {
  server: PrepareHost;
  /** The workspace. */
  dir: string;
  existingApp: boolean;
  /** Only a create takes them. */
  sourceRefs?: readonly string[] | undefined;
  ledger?: DeliveryLedger | null | undefined;
  signal?: AbortSignal | undefined;
  locale?: Locale;
  /** Gets the result of each command, also that of a create that is then retried as an update. */
  onEvent?(result: LockRetryResult): void;
  onPreparedFingerprint?(): Fingerprint;
  /** The app turned out to be installed, so the run goes on as an edit. */
  onExistingAppRecovered?(): void;
}

/** Throws the failure text, after it has been recorded and sent. */
export async function runHostPreflightPrepare<Fingerprint>(input: PreflightInput<Fingerprint>) {
  const { server, dir: cwd, sourceRefs = [] } = input;
  const request = { ...input, cwd, sourceRefs };
  const outcome = await inWorkspaceTurn(cwd, () =>
    prepareWorkspace(server, { ...request, observer: observe(input) }),
  );
  if (!outcome.ok) {
    const { error, lockTimedOut, lockWaitMs } = outcome;
    input.recordFailure?.({ source: 'sdk-server', kind: 'host_preflight_prepare', error });
    reportHealth(input, 'host_preflight_prepare_failed', {
      ...(lockTimedOut && { reason: 'director_lock_timeout' }),
      lockWaitMs,
      error: error.slice(0, 1200),
    });
    throw new Error(error);
  }
  const preparedEntryFingerprint = input.onPreparedFingerprint?.();
  reportHealth(input, 'host_preflight_prepare_done', { existingApp: outcome.existingApp });
  const { existingApp, unfinishedWork } = outcome;
  return { ok: true, existingApp, unfinishedWork, preparedEntryFingerprint };
}

function observe(input: PreflightInput<unknown>): PrepareObserver {
  return {
    onStart: (existingApp) => reportHealth(input, 'host_preflight_prepare_start', { existingApp }),
    onLockWait: (wait) =>
      reportHealth(input, 'director_lock_wait', { source: 'host_preflight_prepare', ...wait }),
    onResult: (result) => input.onEvent?.(result),
    onConflict() {
      reportHealth(input, 'host_preflight_prepare_conflict_recover');
      if (input.ledger) input.ledger.existingApp = true;
      input.onExistingAppRecovered?.();
    },
  };
}
