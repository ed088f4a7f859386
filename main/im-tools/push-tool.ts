// Lets an app's own agent, also on a schedule, push to a Feishu/Lark chat that has agreed to it.
import { randomUUID } from 'node:crypto';
import type { LLMToolDefinition, ToolRouter, ToolRouterInvokeContext } from '@kivostrell/kivoagent';
import { sendOutbound } from '@kivostrell/kivoagent/outbound';
import { feishuActions } from '../../contracts/app-bridge/actions/feishu.ts';
import { FEISHU_CAPABILITIES } from '../../contracts/app-bridge/capability-gateway.ts';
import { isRecord } from '../../contracts/records.ts';
import { authorize } from '../app-bridge/app-rights.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { requireConsent } from '../app-views/require-consent.ts';
import { findFeishuSupervisor, outbound } from '../feishu/entry.ts';
import { requiredText, toToolResult } from './main-chat-tools.ts';

const SEND = 'connectors.feishu.im.sendMessage';
const SENDING_RIGHT = FEISHU_CAPABILITIES.im;

const definition: LLMToolDefinition = {
  name: 'feishu_push_message',
  description:
    'Pushes a message to a Feishu/Lark chat. The first time, the chat gets a confirmation card instead, and nothing is pushed until someone there has clicked it.',
  inputSchema: {
    type: 'object',
    properties: {
      chat_id: { type: 'string', description: 'Begins with `oc_`.' },
      text: { type: 'string', description: 'Markdown.' },
    },
    required: ['chat_id', 'text'],
  },
};

export const pushToolRouter: ToolRouter = {
  listTools: ({ appId, op }) => {
    const isConnected = findFeishuSupervisor()?.status.state === 'connected';
    return op === 'app-chat' && isConnected && maySend(appId) ? [definition] : [];
  },
  invokeTool: (context) => toToolResult(() => push(context)),
};

function maySend(appId: string): boolean {
  try {
    return authorize(appId, SEND, feishuActions[SEND]).includes(SENDING_RIGHT);
  } catch {
    return false;
  }
}

async function push({ appId, args: given, signal }: ToolRouterInvokeContext) {
  const args = isRecord(given) ? given : {};
  const target = { chatId: requiredText(args, 'chat_id') };
  const payload = { text: requiredText(args, 'text') };
  await requireConsent({ appId }, SENDING_RIGHT);
  const sender = { appId, platformUserId: '', appName: nameOfApp(appId) };
  const channel = await outbound.load();
  const result = await sendOutbound(
    channel.channel,
    { sender, target, payload, source: 'llm_tool', idempotencyKey: randomUUID() },
    signal,
  );
  if (result.ok) return result;
  const { code, message } = result.error;
  if (code !== 'UNAUTHORIZED_CHANNEL' || (await channel.isBound(target, sender))) {
    throw new Error(`${code}: ${message}`);
  }
  const hasCard =
    channel.isAwaitingConfirmation(target, sender) ||
    (await channel.sendBindingConfirmation(target, sender)).delivered;
  const next = hasCard
    ? 'It has a confirmation card: send again after someone has clicked it.'
    : 'The confirmation card could not be sent either: is the bot in that chat?';
  throw new Error(`${code}: not sent, because ${message}. ${next}`);
}
