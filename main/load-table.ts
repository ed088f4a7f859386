// What the main process starts and stops, and in which order. Every entry is imported at start-up,
// so entries stay light and load heavy code on first use. See ARCHITECTURE.md.
import * as a2a from './a2a/entry.ts';
import * as agentHost from './agent-host/entry.ts';
import * as agentSchedules from './agent-schedules/entry.ts';
import * as appAccess from './app-access/entry.ts';
import * as appBridge from './app-bridge/entry.ts';
import * as appContent from './app-content/entry.ts';
import * as appDelivery from './app-delivery/entry.ts';
import * as appFrames from './app-frames/entry.ts';
import * as appIndex from './app-index/entry.ts';
import * as appLifecycle from './app-lifecycle/entry.ts';
import * as appProbe from './app-probe/entry.ts';
import * as appUpdates from './app-updates/entry.ts';
import * as appViews from './app-views/entry.ts';
import * as viewLifecycle from './app-views/lifecycle/entry.ts';
import * as appWindow from './app-window/entry.ts';
import * as authoring from './authoring/entry.ts';
import * as browserHost from './browser-host/entry.ts';
import * as cliBridge from './cli-bridge/entry.ts';
import * as codeRuntime from './code-runtime/entry.ts';
import { watchDiskSpace } from './core/disk-space.ts';
import type { Step } from './core/lifecycle.ts';
import { recordStateFiles } from './core/state-inventory.ts';
import { followTimeZone } from './core/time-zone.ts';
import * as debug from './debug/entry.ts';
import * as device from './device/entry.ts';
import * as engineBridge from './engine-bridge/entry.ts';
import * as ephemeral from './ephemeral/entry.ts';
import * as feedback from './feedback/entry.ts';
import * as feishu from './feishu/entry.ts';
import * as hostProcess from './host-process/entry.ts';
import * as hostServices from './host-services/entry.ts';
import * as install from './install/entry.ts';
import { holdMessages, releaseMessages } from './ipc/registry.ts';
import * as logs from './logs/entry.ts';
import * as marketplace from './marketplace/entry.ts';
import * as marketplaceView from './marketplace-view/entry.ts';
import * as mcpProxy from './mcp-proxy/entry.ts';
import * as migrations from './migrations/entry.ts';
import * as modelRoute from './model-route/entry.ts';
import * as officialChannel from './official-channel/entry.ts';
import * as packageTransfer from './package-transfer/entry.ts';
import * as runtime from './runtime/entry.ts';
import * as secrets from './secrets/entry.ts';
import * as share from './share/entry.ts';
import * as shellWindow from './shell-window/entry.ts';
import * as silentRender from './silent-render/entry.ts';
import * as trialCopy from './trial-copy/entry.ts';
import * as updates from './updates/entry.ts';
import * as wechat from './wechat/entry.ts';

/** The slots that a row's `stop` can name: disposed in this order on quit, in parallel for an update. */
export const shutdownOrder = [
  'jobRunner',
  'kivoagent',
  'feishu',
  'wechat',
  'updateScheduler',
  'analytics',
  'logFlush',
  'healthFlush',
  'silentRender',
  'shareHost',
  'lease',
  'cliBridge',
  'sdkIframe',
  'mcp',
  'freeze',
] as const;

type Row = Step<(typeof shutdownOrder)[number]>;

/**
 * Run while the browser is still starting, so every channel exists before the first page. A second
 * instance runs these too before it exits: work on the user's files belongs in `readySteps`.
 */
export const loadSteps: readonly Row[] = [
  { name: 'child process loss', start: shellWindow.watchChildProcesses },
  { name: 'system log streams', start: logs.startSystemStreams },
  { name: 'crash reports', start: logs.installCrashReporter },
  { name: 'shell window channels and menu', start: shellWindow.start },
  { name: 'app view channels', start: appViews.registerChannels },
  { name: 'App Window channels', start: appWindow.start },
  { name: 'desktop update', start: updates.start },
  { name: 'authoring launcher', start: authoring.start, stop: 'sdkIframe' },
  { name: 'host services', start: hostServices.start },
  { name: 'app updates', start: appUpdates.start },
  { name: 'app secrets', start: secrets.start },
  { name: 'agent engine', start: engineBridge.start, stop: 'kivoagent' },
  { name: 'runtimes for code execution', start: codeRuntime.start },
  { name: 'agent-to-agent bus', start: a2a.start },
  { name: 'MCP proxy', start: mcpProxy.start, stop: 'mcp' },
  { name: 'agent schedules', start: agentSchedules.start },
  { name: 'SDK agent host', start: agentHost.start },
  { name: 'Feishu/Lark bridge', start: feishu.start, stop: 'feishu' },
  { name: 'WeChat bridge', start: wechat.start, stop: 'wechat' },
  { name: 'app logs and feature flags', start: logs.startAppLogs, stop: 'logFlush' },
  { name: 'app health', start: logs.startAppHealth, stop: 'healthFlush' },
  { name: 'debug auto-trigger', start: debug.startAutoTrigger },
  { name: 'apps index', start: appIndex.start },
  { name: 'package export and import', start: packageTransfer.start },
  { name: 'marketplace', start: marketplace.start },
  { name: 'marketplace view', start: marketplaceView.start },
  { name: 'app permissions', start: appAccess.start },
  { name: 'app bridge', start: appBridge.start },
  { name: 'app frames', start: appFrames.start },
  { name: 'browser tabs', start: browserHost.start },
  { name: 'processes of apps', start: hostProcess.start },
  { name: 'devices of apps', start: device.start },
  { name: 'analytics and diagnostic upload', start: logs.startAnalytics, stop: 'analytics' },
  { name: 'debug API', start: debug.start },
  { name: 'app probe', start: appProbe.start },
  { name: 'official channel', start: officialChannel.start },
  { name: 'feedback', start: feedback.start },
  { name: 'provider catalog, model service, protocol proxy and probe', start: modelRoute.start },
  { name: 'main-chat runtimes', start: runtime.registerMainChatRuntimes },
  { name: 'silent rendering', start: silentRender.start, stop: 'silentRender' },
  { name: 'share host', start: share.start, stop: 'shareHost' },
  { name: 'CLI deployer channels', start: cliBridge.registerDeployerChannels },
  { name: 'app files and branches', start: appLifecycle.start },
  { name: 'edit patches and apps from the chat', start: appDelivery.start },
];

/** Run once the desktop is ready and this process is known to be the only instance. */
export const readySteps: readonly Row[] = [
  // The window opens while the apps are recovered, but its page can reach nothing until then.
  { name: 'hold on page messages', start: holdMessages },
  { name: 'app content', start: appContent.start },
  { name: 'shell window', start: shellWindow.open },
  { name: 'app views', start: appViews.start, stop: 'freeze' },
  { name: 'registry of installed packages', start: appIndex.loadRegistry },
  { name: 'rollback of interrupted installs', start: install.recoverInstalls },
  { name: 'recovery of interrupted promotions', start: ephemeral.recoverPromotions },
  // After the rollback: a half-placed install looks like a half-migrated app.
  { name: 'migrations of older app folders', start: migrations.migrateAppFolders },
  { name: 'rights of the apps of earlier versions', start: migrations.migrateAppRights },
  { name: 'recovery of interrupted merges and discards', start: appLifecycle.recoverBranches },
  { name: 'rollback of interrupted agent runs', start: engineBridge.rollBackInterruptedRuns },
  { name: 'interrupted deletions', start: appLifecycle.removeDeletedApps },
  { name: 'app trash', start: appLifecycle.collectTrash },
  { name: 'recovery of an interrupted update', start: updates.recoverInterruptedUpdate },
  { name: 'release of page messages', start: releaseMessages },
  // The browser writes its last files after the disposers have run.
  { name: 'list of state files', start: () => () => void process.once('exit', recordStateFiles) },
  { name: 'app builder that outlived a crash', start: authoring.adoptServer, inBackground: true },
  { name: 'disk space', start: watchDiskSpace },
  { name: 'time zone', start: followTimeZone },
  { name: 'power and focus', start: shellWindow.watchPower },
  { name: 'CLI bridge', start: cliBridge.startCliBridgeServer, stop: 'cliBridge' },
  { name: 'app leases', start: logs.startLeases, stop: 'lease' },
  // This process serves the shell page, so any work before its first paint delays that.
  { name: 'wait for the window to show', start: shellWindow.untilShown },
  { name: 'shared libraries', start: hostServices.loadSharedLibraries, inBackground: true },
  { name: 'interrupted app creations', start: appLifecycle.recoverCreations, inBackground: true },
  { name: 'tools of a lost apps index', start: install.restoreToolRegistry, inBackground: true },
  { name: 'preset apps', start: packageTransfer.seedPresets, inBackground: true },
  { name: 'scheduled jobs', start: runtime.startJobRunner, stop: 'jobRunner', inBackground: true },
  { name: 'notify bridge', start: runtime.startNotifyBridge, inBackground: true },
  { name: 'orphan staging folders', start: ephemeral.removeOrphanSessions, inBackground: true },
  { name: 'trial copies of apps', start: trialCopy.removeTrialFolders, inBackground: true },
  { name: 'expired debug runs', start: debug.removeExpiredRuns, inBackground: true },
  { name: 'unnamed uploads', start: engineBridge.removeUnnamedUploads, inBackground: true },
  { name: 'orphan thumbnails', start: viewLifecycle.removeOrphanThumbnails, inBackground: true },
  {
    name: 'unused runtimes and tools',
    start: hostProcess.removeUnusedDownloads,
    inBackground: true,
  },
  { name: 'GPU memory monitor', start: viewLifecycle.watchGpuMemory, inBackground: true },
  { name: 'view measurements', start: viewLifecycle.maybeStartSpike, inBackground: true },
  { name: 'CLI deployment', start: cliBridge.deployCli, inBackground: true },
  { name: 'launch events', start: marketplace.recordLaunch, inBackground: true },
  { name: 'polling for app updates', start: appUpdates.startPolling, stop: 'updateScheduler' },
  { name: 'first check for a desktop update', start: updates.scheduleFirstCheck },
];
