// What the shell knows of the two bots. The main process owns all of it.
import { create } from 'zustand';
import type { FeishuStatus } from '../../../contracts/ipc/feishu.ts';
import type { Failure } from '../../../contracts/ipc/index.ts';
import {
  WECHAT_LOGIN_EXPIRED,
  WECHAT_OWNER_UNKNOWN,
  type WechatStatus,
} from '../../../contracts/ipc/wechat.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { ImKind } from '../../store/ui/navigation-slice.ts';

export interface Bot {
  status: FeishuStatus | WechatStatus;
  /** The Feishu app id or the WeChat account, once its secret is stored too. */
  account?: string | undefined;
}

export const useBots = create<Record<ImKind, Bot>>(() => ({
  feishu: { status: { state: 'idle' } },
  wechat: { status: { state: 'idle' } },
}));

const update = (kind: ImKind, change: Partial<Bot>) =>
  useBots.setState((bots) => ({ [kind]: { ...bots[kind], ...change } }));

export const isActive = ({ state }: Bot['status']) => !['idle', 'stopped', 'error'].includes(state);

/** Only a new login helps. */
export const isLoginUseless = (status: Bot['status']) =>
  status.state === 'error' && [WECHAT_LOGIN_EXPIRED, WECHAT_OWNER_UNKNOWN].includes(status.error);

export const needsLogin = ({ status, account }: Bot) => !account || isLoginUseless(status);

export const hasUnknownOwner = (status: Bot['status']) => 'ownerUnknown' in status;

/** Keeps the store current until the returned function is called. */
export function watchBot(kind: ImKind): (() => void) | undefined {
  const api = desktopAPI()?.[kind];
  const show = (status: Bot['status']) => update(kind, { status });
  api?.status?.().then(show, () => {});
  refreshAccount(kind).catch(() => {});
  return api?.onStatus?.(show);
}

export async function refreshAccount(kind: ImKind): Promise<void> {
  if (kind === 'feishu') {
    const { config, hasSecret } = await succeed(desktopAPI()?.feishu?.configLoad?.());
    update(kind, { account: hasSecret ? config?.appId : undefined });
  } else {
    const { config, hasToken } = await succeed(desktopAPI()?.wechat?.configLoad?.());
    update(kind, { account: hasToken ? config?.accountId : undefined });
  }
}

/** Turns a failed reply into a throw. */
export async function succeed<Reply extends { ok: true }>(
  request: Promise<Reply | Failure> | undefined,
): Promise<Reply> {
  const reply = await request;
  if (!reply?.ok) throw new Error(reply?.error ?? 'IPC unavailable');
  return reply;
}
