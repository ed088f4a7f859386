// Distils a conversation of the main chat into the request that a creation starts from.
import { fallbackCreateHandoffPrompt } from '../../contracts/authoring/handoff-template.ts';
import type { RoutingCalls } from '../../contracts/authoring/run-request.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { askModel, cleanChatAnswer, type RoutingTask } from './model-call.ts';
import { formatConversation, type RoutingInput, startClock } from './routing-input.ts';

const task: RoutingTask = {
  name: 'create handoff prompt',
  instruction: '你只负责把对话提炼成一份应用创建需求。不要调用工具，不要创建或修改任何文件。',
  maxTokens: { anthropic: 700, 'openai-responses': 900, 'openai-chat': 900 },
  timeoutMs: 20_000,
};

export async function createHandoffPrompt(
  input: RoutingInput,
): Promise<RoutingCalls['/api/create-handoff-prompt']['reply']> {
  const duration = startClock();
  try {
    const prompt = cleanChatAnswer(await askModel(input.route, task, buildPrompt(input)));
    console.log(`[create-handoff-prompt] ok promptLen=${prompt.length} ${duration()}`);
    return { ok: true, prompt };
  } catch (error) {
    const prompt = fallbackCreateHandoffPrompt(input.prompt, input.transcript);
    console.warn(
      `[create-handoff-prompt] fallback promptLen=${prompt.length} ${duration()} error=${messageOf(error)}`,
    );
    return { ok: true, fallback: true, prompt };
  }
}

function buildPrompt({ prompt, transcript }: RoutingInput): string {
  return [
    '把下面的对话提炼成一份 Kivo 应用的创建需求，写明应用目标、使用场景、核心功能和主要交互流程。',
    '保留用户给出的名称、链接和限制，不要添加对话里没有的功能。“开始吧”之类的确认语不是需求。用用户自己的语言书写，只输出需求正文。',
    formatConversation(transcript),
    `用户最新输入：${prompt}`,
  ].join('\n');
}
