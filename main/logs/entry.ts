import { getDesktop } from '../core/desktop.ts';
import type { Disposer } from '../core/shutdown.ts';
import { flushAnalytics, initAnalytics, registerAnalyticsIPC } from './analytics.ts';
import { registerDiagnosticUploadIPC } from './diagnostics.ts';
import { getLeaseManager, startLeaseGcTimer } from './leases.ts';
import { registerAppHealthIPC, registerFlagsIPC, registerLogIPC } from './log-channels.ts';
import { getAppHealthMonitor, getLogFacade } from './services.ts';
import { startSystemLogs, stopAgentErrorCapture } from './system-streams.ts';

export { installCrashReporter } from './crash-reporter.ts';

export function startSystemStreams(): Disposer {
  startSystemLogs(getDesktop());
  return stopAgentErrorCapture;
}

export function startAppLogs(): Disposer {
  registerLogIPC(getLogFacade());
  registerFlagsIPC();
  return () => getLogFacade().flushErrors();
}

export function startAppHealth(): Disposer {
  registerAppHealthIPC(getAppHealthMonitor());
  return () => getAppHealthMonitor().flushAll();
}

export function startAnalytics(): Disposer {
  const serviceUrl = process.env.KIVOSTRELL_ANALYTICS_URL;
  if (serviceUrl) initAnalytics(serviceUrl);
  registerAnalyticsIPC();
  registerDiagnosticUploadIPC();
  return flushAnalytics;
}

export function startLeases(): Disposer {
  const stopTimer = startLeaseGcTimer();
  return () => {
    stopTimer();
    getLeaseManager().releaseAll();
  };
}
