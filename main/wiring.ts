// The composition root: connects each subsystem's ports to the subsystems that it cannot import.
// A collaborator plugs in with one line here.
import { MAIN_CHAT_APP_ID } from '../contracts/engine/vocabulary.ts';
import { createDelegateProvider, endAppTasks } from './a2a/entry.ts';
import * as agentHost from './agent-host/entry.ts';
import { agentHostPorts } from './agent-host/ports.ts';
import * as agentSchedules from './agent-schedules/entry.ts';
import { forgetAppTasks } from './agent-tasks/entry.ts';
import { revokeGrants } from './app-access/allowed-capabilities.ts';
import { appAccessPorts } from './app-access/ports.ts';
import * as appBridge from './app-bridge/entry.ts';
import { serveAppFrame } from './app-frames/entry.ts';
import { resolveMount } from './app-home/staging-mounts.ts';
import * as appIndex from './app-index/entry.ts';
import { appIndexPorts } from './app-index/ports.ts';
import { appLifecyclePorts } from './app-lifecycle/ports.ts';
import { createAppProbeProvider } from './app-probe/entry.ts';
import { createViewCompanion as createUpdatePrompt, subscriptions } from './app-updates/entry.ts';
import { getAppViewManager } from './app-views/current-manager.ts';
import { findDialogWindow } from './app-views/dialog-window.ts';
import * as appViews from './app-views/entry.ts';
import { reloadFramedPage } from './app-views/framed-pages.ts';
import { clearThumbnail } from './app-views/lifecycle/entry.ts';
import { appViewPorts } from './app-views/ports.ts';
import { getAppWindowManager } from './app-window/entry.ts';
import { isSdkIframeServerOwnedRunning, removeAppRecords } from './authoring/entry.ts';
import * as browserHost from './browser-host/entry.ts';
import { browserHostTools, createBrowserProviders } from './browser-provider/entry.ts';
import { cliBridgePorts } from './cli-bridge/ports.ts';
import { connectPorts } from './core/ports.ts';
import type { Shutdown } from './core/shutdown.ts';
import * as debug from './debug/entry.ts';
import * as device from './device/entry.ts';
import { fileApprovals, takeDomainSeed } from './engine-bridge/entry.ts';
import { engineBridgePorts } from './engine-bridge/ports.ts';
import * as feishu from './feishu/entry.ts';
import * as hostProcess from './host-process/entry.ts';
import { getAppDatabases } from './host-services/app-databases.ts';
import { imPorts } from './im/ports.ts';
import { imToolRouters } from './im-tools/entry.ts';
import { removeArchive } from './install/entry.ts';
import { pushToShell } from './ipc/push.ts';
import { marketplacePorts } from './marketplace/ports.ts';
import * as mcpProxy from './mcp-proxy/entry.ts';
import { appCurrentDocumentHostTools } from './office/entry.ts';
import { officePorts } from './office/ports.ts';
import { packageTransferPorts } from './package-transfer/ports.ts';
import * as runtime from './runtime/entry.ts';
import { findShareLink, revokeShares } from './share/entry.ts';
import { shellWindowPorts } from './shell-window/ports.ts';
import { findDesktopUpdate } from './updates/entry.ts';
import { updatePorts } from './updates/ports.ts';

export function connectSubsystems(shutdown?: Shutdown): void {
  if (shutdown) connectPorts(updatePorts, { awaitFullShutdown: shutdown.awaitFullShutdown });

  connectPorts(shellWindowPorts, {
    serveAppFrame,
    findAppViews: getAppViewManager,
    findDesktopUpdate,
    closeFrontApp: () => {
      const surfaces = getAppViewManager()?.surfaces;
      const appId = surfaces?.frontAppId;
      if (!appId) return false;
      // Behind a dialog, the shell keeps the app open, so no tab may close either.
      if (surfaces.hasModal || !browserHost.closeActiveTab(appId)) {
        pushToShell('kivo:app-close-requested', { appId });
      }
      return true;
    },
    isAuthoringServerRunning: isSdkIframeServerOwnedRunning,
    onWindowCreated: [appViews.bindWindow],
  });

  connectPorts(appViewPorts, {
    findAppWindow: getAppWindowManager,
    bridges: [
      appBridge.loadAppBridge,
      debug.buildDebugHooks,
      device.buildDeviceApis,
      mcpProxy.buildToolErrors,
    ],
    companions: [
      appBridge.createViewCompanion,
      debug.createViewCompanion,
      browserHost.createViewCompanion,
      hostProcess.createViewCompanion,
      device.createViewCompanion,
      mcpProxy.createViewCompanion,
      runtime.createViewCompanion,
      agentSchedules.createViewCompanion,
      feishu.createViewCompanion,
      createUpdatePrompt,
    ],
    afterClose: [mcpProxy.endServerOfClosedApp],
  });

  connectPorts(appAccessPorts, {
    reloadPages(appId) {
      reloadFramedPage(appId);
      return getAppViewManager()?.reloadWithState(appId).catch(console.warn);
    },
    endPrograms: (appId) =>
      Promise.all([hostProcess.endAppProcesses(appId), mcpProxy.endServer(appId)]),
    findDialogWindow,
    approvalStores: [
      mcpProxy.toolApprovals,
      agentSchedules.scheduleApprovals,
      device.deviceApprovals,
      feishu.chatApprovals,
      fileApprovals,
    ],
  });
  connectPorts(appLifecyclePorts, {
    findAppViews: getAppViewManager,
    takeDomainSeed,
    beforeDelete: [
      { name: 'app view', run: (appId) => getAppViewManager()?.destroyView(appId) },
      { name: 'agent sessions', run: agentHost.removeAgentSessions },
      { name: 'MCP server', run: mcpProxy.removeAppTools },
      { name: 'processes', run: hostProcess.endAppProcesses },
      { name: 'shares', run: revokeShares },
      { name: 'database', run: (appId) => getAppDatabases().close(appId) },
    ],
    afterDelete: [
      { name: 'scheduled jobs', run: runtime.unregisterAppJobs },
      { name: 'agent schedules', run: agentSchedules.removeAppSchedules },
      { name: 'agent tasks', run: forgetAppTasks },
      { name: 'tasks for other agents', run: endAppTasks },
      { name: 'apps index', run: appIndex.removeAppIndex },
      { name: 'registry of installed packages', run: appIndex.removeShadowEntry },
      { name: 'downloaded programs', run: hostProcess.releaseDownloads },
      { name: 'authoring records', run: removeAppRecords },
      { name: 'replaced versions', run: removeArchive },
      { name: 'permissions', run: revokeGrants },
      { name: 'device grants', run: (appId) => device.deviceApprovals.withdraw(appId) },
      { name: 'files granted to its agent', run: (appId) => fileApprovals.withdraw(appId) },
      { name: 'push bindings', run: (appId) => feishu.chatApprovals.withdraw(appId) },
      { name: 'thumbnail', run: clearThumbnail },
      { name: 'update subscription', run: subscriptions.remove },
    ],
    findUpdateSource: (appId) => subscriptions.read(appId)?.update_source,
    markDeleted: appIndex.markDeletedAppTombstone,
  });

  connectPorts(appIndexPorts, { readAppUpdateState: subscriptions.read });

  connectPorts(imPorts, { onBotStatus: () => agentSchedules.deliverPushes(MAIN_CHAT_APP_ID) });

  connectPorts(marketplacePorts, { subscriptions });

  connectPorts(packageTransferPorts, {
    resolveStagingMount: resolveMount,
    recordInstallFromDir: subscriptions.recordInstallFromDir,
  });

  connectPorts(cliBridgePorts, {
    listProcesses: hostProcess.listProcesses,
    runDebugCheck: debug.runDebugCheck,
    runDebugInspect: debug.runDebugInspect,
  });

  connectPorts(officePorts, { isInGrantedFolder: appBridge.isInGrantedFolder });

  connectPorts(agentHostPorts, { toolProviders: [appCurrentDocumentHostTools, browserHostTools] });

  connectPorts(engineBridgePorts, {
    findShareLink,
    findAppPage: (appId) => getAppViewManager()?.getViewEntry(appId)?.page,
    providers: [
      debug.createDebugProvider,
      mcpProxy.createEngineTransports,
      createAppProbeProvider,
      createBrowserProviders,
      createDelegateProvider,
      agentSchedules.createEngineGuards,
    ],
    onPushWaiting: agentSchedules.deliverPushes,
    toolRouters: imToolRouters,
  });
}
