// Providers need their own reasoning back in later requests, but reject that of another model.
// Each assistant message therefore records which model wrote it.
import type { ModelRoute } from '../interface.ts';
import type { ModelStep } from '../model/model-step.ts';
import { endpointUrl, protocolOf } from '../model/route.ts';
import type { Message } from '../sessions/session-log.ts';

export const authorOf = (route: ModelRoute) =>
  `${protocolOf(route)} ${endpointUrl(route).host} ${route.model}`;

export const assistantMessage = (step: ModelStep, route: ModelRoute): Message => ({
  role: 'assistant',
  content: step.content,
  providerOptions: { ...step.messageOptions, kivoagent: { author: authorOf(route) } },
});

export function withoutForeignReasoning(messages: Message[], route: ModelRoute): Message[] {
  const author = authorOf(route);
  return messages.flatMap((message): Message[] => {
    if (message.role !== 'assistant') return [message];
    // Older conversations hold answers that broke off after their first blank lines.
    const isBlank = (part: (typeof message.content)[number]) =>
      part.type === 'text' && part.text.trim() === '';
    const content = message.content.filter((part) => part.type !== 'reasoning' && !isBlank(part));
    // Providers reject a message that holds nothing but reasoning, or a blank text.
    if (content.length === 0) return [];
    const isOwn = message.providerOptions?.kivoagent?.author === author;
    return [isOwn ? message : { role: 'assistant', content }];
  });
}
