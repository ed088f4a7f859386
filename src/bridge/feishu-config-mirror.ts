// The Feishu/Lark bot's config in local storage. Older versions kept it only there.
import type { FeishuSavedConfig } from '../../contracts/ipc/feishu.ts';

const FEISHU_APP_ID_KEY = 'feishu-app-id';
const FEISHU_DOMAIN_KEY = 'feishu-domain';
const FEISHU_ENABLED_KEY = 'feishu-enabled';

export function mirrorFeishuConfig({ appId, domain, enabled }: FeishuSavedConfig): void {
  localStorage.setItem(FEISHU_APP_ID_KEY, appId);
  localStorage.setItem(FEISHU_DOMAIN_KEY, domain);
  localStorage.setItem(FEISHU_ENABLED_KEY, String(enabled));
}

/** What to save if the main process has no config. */
export function readMirroredFeishuConfig() {
  const appId = localStorage.getItem(FEISHU_APP_ID_KEY);
  if (!appId) return undefined;
  const domain = localStorage.getItem(FEISHU_DOMAIN_KEY) === 'lark' ? 'lark' : 'feishu';
  const enabled = localStorage.getItem(FEISHU_ENABLED_KEY) === 'true';
  return { accountId: 'default', appId, domain, enabled };
}
