// The program's one supervisor, connected to the shell, the apps, the engine and system sleep.
import { createFeishuToolRouter } from '@kivostrell/feishu-bridge';
import { FEISHU_CAPABILITIES } from '../../contracts/app-bridge/capability-gateway.ts';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import type { FeishuRuntimeConfig, FeishuStatus } from '../../contracts/ipc/feishu.ts';
import { isOneOf } from '../../contracts/records.ts';
import { readServedManifest, resolveServedFolder } from '../app-content/served-folder.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { listFramedPages } from '../app-views/framed-pages.ts';
import { offerFeishuTools } from '../engine-bridge/engine-bridge.ts';
import { getBridgeContext } from '../im/bridge-context.ts';
import { imPorts } from '../im/ports.ts';
import { followSleep } from '../im/power.ts';
import { pushToShell } from '../ipc/push.ts';
import { readSavedRuntime } from './config.ts';
import { type LarkRestClient, makeLarkClient } from './lark/client.ts';
import { FeishuSupervisor } from './supervisor.ts';

interface ActiveFeishuCredential extends FeishuRuntimeConfig {
  source: 'runtime' | 'persisted';
}

let supervisor: FeishuSupervisor | undefined;

export const findFeishuSupervisor = (): FeishuSupervisor | undefined => supervisor;

export function getFeishuSupervisor(): FeishuSupervisor {
  if (supervisor) return supervisor;
  const created = new FeishuSupervisor({
    getBridgeContext: () => getBridgeContext('feishu'),
    onStatus: broadcastStatus,
    onEvent: (event) => pushToShell('feishu:event', event),
    onRuntimeChanged: syncToolRouter,
  });
  followSleep(created);
  supervisor = created;
  return created;
}

/** The running bot's credentials, or else the saved ones. */
export function getActiveFeishuCredential(): ActiveFeishuCredential | undefined {
  const running = supervisor?.runtime;
  if (running) return { ...running, source: 'runtime' };
  const saved = readSavedRuntime();
  return saved && { ...saved, source: 'persisted' };
}

export function createActiveFeishuClient(): LarkRestClient {
  const credential = getActiveFeishuCredential();
  if (!credential) throw new Error('NOT_BOUND: 飞书未连接，请先完成飞书/Lark 绑定。');
  return makeLarkClient(credential);
}

/** Null unless the bot is connected. */
export function getClient(): LarkRestClient | null {
  return supervisor?.status.state === 'connected' ? createActiveFeishuClient() : null;
}

const usesConnector = (capabilities: readonly string[] = []) =>
  capabilities.some((name) => isOneOf(Object.values(FEISHU_CAPABILITIES), name));

function broadcastStatus(status: FeishuStatus): void {
  pushToShell('feishu:status', status);
  imPorts.onBotStatus();
  for (const { capabilities, wcSafe } of getAppViewManager()?.listViews() ?? []) {
    if (usesConnector(capabilities)) wcSafe.send('feishu:status', status);
  }
  for (const page of listFramedPages()) {
    const manifest = readServedManifest(resolveServedFolder(page.appId));
    if (usesConnector(declaredCapabilities(manifest))) page.send('feishu:status', status);
  }
}

function syncToolRouter(runtime: FeishuRuntimeConfig | undefined): void {
  offerFeishuTools(runtime && createFeishuToolRouter(makeLarkClient(runtime)));
  console.log(`[main] desktop IM ToolRouter synced ${runtime ? 'with' : 'without'} feishu runtime`);
}
