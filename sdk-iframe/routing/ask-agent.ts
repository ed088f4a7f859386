// Has the coding agent answer one short question, for routes that a direct call cannot use.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { buildAgentEnv } from '../children/agent-env.ts';
import { chooseApiKey, type RequestRoute } from '../model-proxy/request-route.ts';
import type { ServerContext } from '../server/context.ts';
import { extractAnthropicText } from './model-call.ts';

const timeoutMs = 75_000;
const enoughLength = 240;

export async function askAgent(context: ServerContext, route: RequestRoute, prompt: string) {
  const isOutside = context.config.agent === 'outside';
  // Only an outside agent can have a login of its own.
  if (!isOutside && !chooseApiKey(route)) throw new Error('missing API key for understanding');
  const { startAgentProcess } = await import('@kivostrell/coding-agent/client');
  // The question needs no files: the agent may only read, and its folder is empty.
  const cwd = join(context.config.runStoreRoot, 'understanding');
  mkdirSync(cwd, { recursive: true });
  const agent = startAgentProcess({
    executable: isOutside ? process.env.KIVO_CLAUDE_CODE_EXECUTABLE : undefined,
    cwd,
    env: { ...process.env, ...buildAgentEnv(context, route) },
    permissionMode: 'plan',
  });
  const timer = setTimeout(() => agent.stop(), timeoutMs);
  try {
    await agent.send(prompt);
    let text = '';
    for await (const message of agent) {
      if (message.type === 'assistant') text += extractAnthropicText(message.message);
      if (message.type === 'result' && message.is_error) throw new Error('the agent failed');
      if (message.type === 'result' || text.length > enoughLength) return text;
    }
    throw new Error('the agent timed out or ended without an answer');
  } finally {
    clearTimeout(timer);
    agent.stop();
  }
}
