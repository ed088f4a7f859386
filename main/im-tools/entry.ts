import type { ToolRouter } from '@kivostrell/kivoagent';
import { lazy } from '../core/lazy.ts';
import { findFeishuSupervisor } from '../feishu/entry.ts';
import { findWechatSupervisor } from '../wechat/entry.ts';

const MAIN_CHAT_TOOL_TIMEOUT_MS = 15_000;

const hasConnectedBot = () =>
  [findWechatSupervisor(), findFeishuSupervisor()].some((bot) => bot?.status.state === 'connected');

/** Loads nothing for a user who connects no bot. */
function whileConnected(create: () => Promise<ToolRouter>, timeoutMs?: number): ToolRouter {
  const { load } = lazy(create);
  return {
    timeoutMs,
    listTools: async (context) => (hasConnectedBot() ? (await load()).listTools(context) : []),
    invokeTool: async (context) => (await load()).invokeTool(context),
    describeMessage: async (context) => (await load()).describeMessage?.(context),
  };
}

/** For main/wiring.ts. */
export const imToolRouters = [
  whileConnected(async () => {
    const { createMainChatImToolRouter } = await import('./main-chat-tools.ts');
    return createMainChatImToolRouter((await import('./bots.ts')).bots);
  }, MAIN_CHAT_TOOL_TIMEOUT_MS),
  whileConnected(async () => (await import('./push-tool.ts')).pushToolRouter),
];
