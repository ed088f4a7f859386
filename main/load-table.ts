// What the main process brings up, and in which order. A step without `run` is a family that isn't
// built yet: whoever builds it fills its row. Channels are answered from their step on, and the
// window comes last, so every channel exists before the first page can ask.

import { serveAppContent } from './app-content/app-content.ts';
import { registerAppFileIPC } from './app-lifecycle/app-files.ts';
import { registerAppBranchIPC } from './app-lifecycle/branch-requests.ts';
import { removeDeletedApps } from './app-lifecycle/delete-app.ts';
import { recoverSealedBranchOnlySdkCreates } from './app-lifecycle/sealed-creates.ts';
import { recoverApps, startTrashCollection } from './app-lifecycle/start-up.ts';
import { getDesktop } from './core/desktop.ts';
import { createShutdown, type Disposal } from './core/shutdown.ts';
import { runSteps, type Step } from './core/steps.ts';
import { notifyAppManifestChanged } from './engine-bridge/domain-seeds.ts';
import { disposeKivoAgent, getKivoAgentEngine } from './engine-bridge/engine-bridge.ts';
import { registerKivoAgentIPC } from './engine-bridge/engine-ipc.ts';
import { cleanupKivoAgentUploads } from './engine-bridge/uploads/uploads.ts';
import { getAppDatabases } from './host-services/app-databases.ts';
import {
  registerCustomLibraryIPC,
  registerHostServicesIPC,
  registerOpeningIPC,
} from './host-services/register.ts';
import { ensureLibsLoaded } from './host-services/shared-libraries.ts';
import { flushAnalytics, registerAnalyticsIPC } from './logs/analytics.ts';
import { registerDiagnosticUploadIPC } from './logs/diagnostics.ts';
import { getLeaseManager, startLeaseGcTimer } from './logs/leases.ts';
import { registerAppHealthIPC, registerFlagsIPC, registerLogIPC } from './logs/log-channels.ts';
import { getAppHealthMonitor, getLogFacade } from './logs/services.ts';
import { startSystemLogs, stopAgentErrorCapture } from './logs/system-streams.ts';
import { bootCatalogBridge } from './model-route/catalog-service.ts';
import { registerProtocolProbeIPC } from './model-route/protocol-probe.ts';
import { registerProtocolProxyIPC } from './model-route/protocol-proxy.ts';
import { registerSecretIPC } from './secrets/secret-channels.ts';
import { rebuildApplicationMenu } from './shell-window/application-menu.ts';
import { onActivate, onAllWindowsClosed } from './shell-window/last-window.ts';
import { onChildProcessGone, watchPowerAndFocus } from './shell-window/recovery-hooks.ts';
import { registerShellIPC } from './shell-window/shell-ipc.ts';
import { serveShellPages } from './shell-window/shell-page.ts';
import { createShellWindow, showMainWindow } from './shell-window/shell-window.ts';

/** Once, while the browser is still starting. */
export const loadSteps: readonly Step[] = [
  {
    name: 'loss of child processes',
    run: () => getDesktop().on('child-process-gone', onChildProcessGone),
  },
  { name: 'system log streams', run: () => startSystemLogs(getDesktop()) },
  { name: 'desktop update: downloads' },
  {
    name: 'host services: capture, opening files and links, shared libraries',
    run: registerOpeningIPC,
  },
  { name: 'shell window: zoom, theme, instance, quit', run: registerShellIPC },
  { name: 'application menu', run: () => rebuildApplicationMenu() },
  { name: 'desktop update: channels' },
  { name: 'authoring server start' },
  {
    name: 'host services: databases, dialogs, caches, clipboard, privacy',
    run: registerHostServicesIPC,
  },
  { name: 'app updates' },
  { name: 'secrets of apps', run: registerSecretIPC },
  { name: 'agent engine', run: registerKivoAgentIPC },
  { name: 'agent-to-agent bus' },
  { name: 'replay of agent pushes when a view is shown' },
  { name: 'removal of old agent uploads', run: cleanupKivoAgentUploads },
  { name: 'tools for instant messaging' },
  { name: 'SDK agent host' },
  { name: 'Feishu/Lark bridge' },
  { name: 'WeChat bridge' },
  { name: 'logs of apps', run: () => registerLogIPC(getLogFacade()) },
  { name: 'health of apps', run: () => registerAppHealthIPC(getAppHealthMonitor()) },
  { name: 'debug runs after repeated errors' },
  { name: 'feature flags', run: registerFlagsIPC },
  { name: 'apps index' },
  { name: 're-reading one app from disk' },
  { name: 'edit patches' },
  { name: 'package export and import' },
  { name: 'marketplace' },
  { name: 'marketplace view' },
  { name: 'permissions of apps' },
  { name: 'local variants' },
  { name: 'analytics', run: registerAnalyticsIPC },
  { name: 'diagnostic upload', run: registerDiagnosticUploadIPC },
  { name: 'debug API' },
  { name: 'provider catalog', run: bootCatalogBridge },
  { name: 'official channel' },
  { name: 'protocol proxy', run: registerProtocolProxyIPC },
  { name: 'endpoint probe', run: registerProtocolProbeIPC },
  { name: 'model service' },
  { name: 'main-chat runtimes' },
  { name: 'silent rendering' },
  { name: 'share host' },
  { name: 'last event', run: () => getDesktop().on('will-quit', () => runSteps(lastSteps)) },
  {
    name: 'files of apps',
    run: () =>
      registerAppFileIPC((appId, seed) =>
        notifyAppManifestChanged(getKivoAgentEngine(), appId, seed),
      ),
  },
  { name: 'branches of apps', run: registerAppBranchIPC },
  { name: 'custom libraries', run: registerCustomLibraryIPC },
  { name: 'closing, quitting and coming back', run: watchLifeCycle },
];

/** Once the desktop is ready. */
export const readySteps: readonly Step[] = [
  { name: 'power and focus', run: () => watchPowerAndFocus(getDesktop()) },
  // Before any page can open an app or merge its branch.
  { name: 'recovery of interrupted merges and discards', run: recoverApps },
  { name: 'trash of apps', run: startTrashCollection },
  { name: 'recovery of an interrupted update' },
  { name: 'pages of the shell', run: () => serveShellPages(getDesktop().defaultSession) },
  { name: 'content of apps', run: () => serveAppContent(getDesktop().defaultSession) },
  { name: 'shell window', run: createShellWindow },
  { name: 'app views' },
  { name: 'shared libraries', run: ensureLibsLoaded },
  { name: 'migrations of older app folders' },
  { name: 'API for the command-line tool' },
  { name: 'recovery of interrupted app creations', run: recoverSealedBranchOnlySdkCreates },
  { name: 'files of deleted apps', run: removeDeletedApps },
  { name: 'ended leases on apps', run: () => startLeaseGcTimer() },
  { name: 'polling for app updates' },
  { name: 'first check for a desktop update' },
];

/** In this order when the person quits; side by side when an update waits for them. */
export const disposals: readonly Disposal[] = [
  { label: 'kivoagent', dispose: disposeKivoAgent },
  { label: 'feishu' },
  { label: 'wechat' },
  { label: 'updateScheduler' },
  { label: 'analytics', dispose: flushAnalytics, isForQuitOnly: true },
  { label: 'logFlush', dispose: () => getLogFacade().flushErrors() },
  { label: 'healthFlush', dispose: () => getAppHealthMonitor().flushAll() },
  { label: 'silentRender' },
  { label: 'shareHost' },
  { label: 'lease', dispose: () => getLeaseManager().releaseAll() },
  { label: 'cliBridge' },
  { label: 'sdkIframe' },
  { label: 'mcp' },
  { label: 'freeze' },
];

/** When all windows are gone and the process is about to end. */
export const lastSteps: readonly Step[] = [
  { name: 'databases of apps', run: () => getAppDatabases().dispose() },
  { name: 'agent error capture', run: stopAgentErrorCapture },
];

function watchLifeCycle(): void {
  const desktop = getDesktop();
  const shutdown = createShutdown(disposals);
  desktop.on('window-all-closed', () => onAllWindowsClosed(() => false));
  desktop.on('before-quit', shutdown.onBeforeQuit);
  desktop.on('activate', onActivate);
  desktop.on('second-launch', showMainWindow);
}
