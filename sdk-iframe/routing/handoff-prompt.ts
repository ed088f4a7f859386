// Distils a conversation of the main chat into the request that a creation starts from.
import { fallbackCreateHandoffPrompt } from '../../contracts/authoring/handoff-template.ts';
import type { RoutingCalls } from '../../contracts/authoring/run-request.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { askModel, cleanChatAnswer, type RoutingTask } from './model-call.ts';
import { formatConversation, type RoutingInput, startClock } from './routing-input.ts';

const task: RoutingTask = {
  name: 'create handoff prompt',
  instruction: {
    en: 'Your only task is to distil a conversation into a request for an app. Call no tools, and create or change no files.',
    zh: '你只负责把对话提炼成一份应用创建需求。不要调用工具，不要创建或修改任何文件。',
  },
  maxTokens: { anthropic: 700, 'openai-responses': 900, 'openai-chat': 900 },
  timeoutMs: 20_000,
};

export async function createHandoffPrompt(
  input: RoutingInput,
): Promise<RoutingCalls['/api/create-handoff-prompt']['reply']> {
  const duration = startClock();
  try {
    const prompt = cleanChatAnswer(
      await askModel(input.route, task, buildPrompt(input), input.locale),
    );
    console.log(`[create-handoff-prompt] ok promptLen=${prompt.length} ${duration()}`);
    return { ok: true, prompt };
  } catch (error) {
    const prompt = fallbackCreateHandoffPrompt(input.prompt, input.transcript, input.locale);
    console.warn(
      `[create-handoff-prompt] fallback promptLen=${prompt.length} ${duration()} error=${messageOf(error)}`,
    );
    return { ok: true, fallback: true, prompt };
  }
}

const texts = defineTexts({
  goal: {
    en: 'Distil the conversation below into a request for a Kivo app: what it is for, where it is used, its core features and how it is operated.',
    zh: '把下面的对话提炼成一份 Kivo 应用的创建需求，写明应用目标、使用场景、核心功能和主要交互流程。',
  },
  form: {
    en: 'Keep the names, links and limits that the user gave, and add no features that the conversation lacks. A confirmation such as “go ahead” is no request. Write in the user’s own language, and output nothing but the request.',
    zh: '保留用户给出的名称、链接和限制，不要添加对话里没有的功能。“开始吧”之类的确认语不是需求。用用户自己的语言书写，只输出需求正文。',
  },
  latest: { en: 'The user’s latest message: {prompt}', zh: '用户最新输入：{prompt}' },
});

function buildPrompt({ prompt, transcript, locale }: RoutingInput): string {
  const t = createTranslator({ texts }, () => locale);
  return [
    t('texts.goal'),
    t('texts.form'),
    formatConversation(transcript, locale),
    t('texts.latest', { prompt }),
  ].join('\n');
}
