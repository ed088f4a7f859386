import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { readMirroredFeishuConfig } from './feishu-config-mirror.ts';

/**
 * Connects the bots that the user has enabled after each start of the engine, which they need. At
 * boot it may fail, and start only when the user sets up a model or the network is back.
 */
export function startBotsWithEngine(): void {
  useKivoAgentBridge.subscribe(({ engineStatus }, before) => {
    if (engineStatus === 'running' && before.engineStatus !== 'running') void startImBridges();
  });
}

export async function startImBridges(): Promise<void> {
  // The settings page shows why a bot is not connected.
  // Feishu's start lasts as long as its first attempt, so WeChat doesn't wait for it.
  await Promise.allSettled([startFeishu(), desktopAPI()?.wechat?.autoStart?.()]);
}

async function startFeishu(): Promise<void> {
  const feishu = desktopAPI()?.feishu;
  const saved = await feishu?.configLoad?.();
  const older = readMirroredFeishuConfig();
  if (older && saved?.ok && saved.hasSecret && !saved.config) await feishu?.configSave?.(older);
  await feishu?.autoStart?.();
}
