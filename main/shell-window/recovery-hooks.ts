// Losing the GPU process, or waking up, can leave app views black while all seems well. These hooks
// tell the app view manager when to check and rebuild them.
import type { ChildProcessGone, Desktop } from '@kivostrell/desktop-runtime/interface';
import { bootLog } from '../core/boot-diagnostics.ts';
import { trackEvent } from '../logs/analytics.ts';
import { shellWindowPorts } from './ports.ts';

/** After this long without focus, the system may have dropped our GPU surfaces. */
const AWAY_MS = 5 * 60_000;

export function onChildProcessGone(gone: ChildProcessGone): void {
  const { type, name, reason, exitCode } = gone;
  if (type !== 'gpu') {
    if (name === 'Network Service') {
      console.warn(`[child-process-gone] ${name}: ${reason}, exit code ${exitCode}`);
    }
    return;
  }
  console.warn(`[child-process-gone] GPU process: ${reason}, exit code ${exitCode}`);
  const isRecoverableKill = reason === 'killed' && (exitCode === 15 || exitCode === 9);
  if (!isRecoverableKill) {
    trackEvent('app_crash', {
      type: 'gpu_process_gone',
      reason,
      exitCode,
      category: 'host_crash',
      severity: 'error',
    });
  }
  attempt('GPU recovery dispatch', () =>
    shellWindowPorts.findAppViews()?.handleGpuProcessLoss(reason),
  );
}

/** Runs once the desktop is ready. */
export function watchPowerAndFocus(desktop: Desktop): void {
  bootLog(`[startup] execPath of the process: ${process.execPath}`);
  bootLog(`[startup] entry module: ${process.argv[1]}`);
  const { power } = desktop;
  power.on('resume', () => scheduleRevive('resume'));
  power.on('unlock-screen', () => scheduleRevive('unlock-screen'));
  power.on('user-active', () => scheduleRevive('user-did-become-active'));
  power.on('lock-screen', () => logPowerEvent('lock-screen'));
  power.on('suspend', () => logPowerEvent('suspend'));
  power.on('user-inactive', () => logPowerEvent('user-did-resign-active'));

  let lastFocus = Date.now();
  desktop.on('window-focused', () => {
    const awayMs = Date.now() - lastFocus;
    lastFocus = Date.now();
    if (awayMs > AWAY_MS) scheduleRevive('window-focus');
  });
  bootLog('[power] watching resume, unlock, lock, suspend, user activity and focus');

  desktop.gpuInfo().then(
    ({ featureStatus, auxAttributes }) =>
      shellWindowPorts
        .findAppViews()
        ?.logDiagnostic('startup_gpu_snapshot', { featureStatus, auxAttributes }),
    (error) => console.warn('[startup] GPU snapshot failed:', error),
  );
}

/** A probe of healthy views only repaints them, so it runs at once and without conditions. */
function scheduleRevive(reason: string): void {
  console.warn(`[power] ${reason}: probing the live app views`);
  attempt(`probe after ${reason}`, () => {
    const manager = shellWindowPorts.findAppViews();
    manager?.logDiagnostic('power_event', { source: reason });
    return manager?.probeAllLiveWcv(reason);
  });
}

function logPowerEvent(source: string): void {
  attempt(`record of ${source}`, () =>
    shellWindowPorts
      .findAppViews()
      ?.logDiagnostic('power_event', { source, action: 'logged_only' }),
  );
}

function attempt(what: string, work: () => void | Promise<void>): void {
  Promise.try(work).catch((error) => console.error(`[power] ${what} failed:`, error));
}
