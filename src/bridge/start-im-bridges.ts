import { desktopAPI } from '../desktop-api.ts';

/** Connects the bots that the user has enabled. They need the engine, so call it after its start. */
export async function startImBridges(): Promise<void> {
  // The settings page shows why a bot is not connected.
  // Feishu's start lasts as long as its first attempt, so WeChat doesn't wait for it.
  await Promise.allSettled([startFeishu(), desktopAPI()?.wechat?.autoStart?.()]);
}

async function startFeishu(): Promise<void> {
  const feishu = desktopAPI()?.feishu;
  const saved = await feishu?.configLoad?.();
  // Older versions kept the config only in local storage.
  const appId = localStorage.getItem('feishu-app-id');
  if (appId && saved?.ok && saved.hasSecret && !saved.config) {
    await feishu?.configSave?.({
      accountId: 'default',
      appId,
      domain: localStorage.getItem('feishu-domain') === 'lark' ? 'lark' : 'feishu',
      enabled: localStorage.getItem('feishu-enabled') === 'true',
    });
  }
  await feishu?.autoStart?.();
}
