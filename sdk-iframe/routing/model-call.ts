// The one short, non-streaming model call behind each routing task.
import { ModelError, maskKey, toHttpError } from '@kivostrell/kivoagent/model/errors';
import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { type ConcreteProtocol, keyHeaders } from '@kivostrell/protocol-proxy/protocols';
import { sendRequest } from '@kivostrell/protocol-proxy/request';
import { isRecord, recordsOf, textOf } from '../../contracts/records.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { chooseApiKey, endpointOf, type RequestRoute } from '../model-proxy/request-route.ts';

export interface RoutingTask {
  /** Ends the message about a missing key. */
  name: string;
  /** In the user's language: small models answer in the language of their prompt. */
  instruction: Record<Locale, string>;
  maxTokens: Record<ConcreteProtocol, number>;
  timeoutMs: number;
}

export async function askModel(
  route: RequestRoute,
  task: RoutingTask,
  prompt: string,
  locale: Locale,
): Promise<string> {
  const { protocol } = route;
  const apiKey = chooseApiKey(route);
  if (!apiKey) {
    const provider = protocol === 'anthropic' ? 'Anthropic ' : '';
    const message = `missing ${provider}API key for ${task.name}`;
    throw new ModelError('authentication_error', message);
  }
  const { status, text, json } = await sendRequest(
    new URL(endpointOf(route)),
    {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...keyHeaders(protocol, apiKey) },
      body: JSON.stringify(requestBody(route, task, prompt, locale)),
    },
    { timeoutMs: task.timeoutMs, fetch: fetchThroughProxy },
  );
  if (status < 200 || status >= 300) {
    throw maskKey(toHttpError(status, new Headers(), text), apiKey);
  }
  const reply = isRecord(json) ? json : {};
  return protocol === 'anthropic' ? extractAnthropicText(reply) : extractOpenAiText(reply);
}

function requestBody(
  route: RequestRoute,
  task: RoutingTask,
  prompt: string,
  locale: Locale,
): object {
  const instruction = task.instruction[locale];
  const maxTokens = task.maxTokens[route.protocol];
  const user = { role: 'user', content: prompt };
  if (route.protocol === 'anthropic') {
    const model = route.model || 'claude-3-5-haiku-latest';
    return { model, max_tokens: maxTokens, system: instruction, messages: [user] };
  }
  const model = route.model || 'gpt-4.1-mini';
  if (route.protocol === 'openai-responses') {
    return { model, instructions: instruction, input: prompt, max_output_tokens: maxTokens };
  }
  const messages = [{ role: 'system', content: instruction }, user];
  return { model, messages, max_completion_tokens: maxTokens };
}

export function extractAnthropicText({ content }: { content?: unknown }): string {
  return recordsOf(content)
    .map((block) => (block.type === 'text' ? textOf(block.text) : ''))
    .join('');
}

function extractOpenAiText(reply: Record<string, unknown>): string {
  if (typeof reply.output_text === 'string') return reply.output_text;
  const message = recordsOf(reply.choices)[0]?.message;
  if (isRecord(message) && typeof message.content === 'string') return message.content;
  const partsOf = (content: unknown) =>
    recordsOf(content).map((part) => textOf(part.text) || textOf(part.content));
  return recordsOf(reply.output)
    .flatMap(({ content }) => (typeof content === 'string' ? content : partsOf(content)))
    .join('');
}

/** Removes what is not meant for the user: inline reasoning, cards and marks of Markdown. */
export const cleanChatAnswer = (text: string): string =>
  text
    .replace(/<think>.*?(?:<\/think>|$)/gs, '')
    .replace(/```card:.*?(?:```|$)/gs, '')
    .replace(/^#{1,6} |\*\*(?=\S)|(?<=\S)\*\*/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
