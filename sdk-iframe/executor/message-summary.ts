// Reads the parts of agent messages, and sums a message up for the log.
import type { AgentMessage, AnswerBlock, ToolResultBlock } from '@kivostrell/coding-agent/messages';

type ContentPart = AnswerBlock | ToolResultBlock;

/** An outside agent may also send a plain string as content. */
export function contentOf(message: AgentMessage): ContentPart[] {
  const content = 'message' in message ? message.message?.content : undefined;
  return Array.isArray(content) ? content : [];
}

export function toolResultText({ content = '' }: ToolResultBlock): string {
  if (!Array.isArray(content)) return String(content ?? '');
  return content.map((item) => (item.type === 'text' ? item.text : '')).join('\n');
}

export function summarizeSdkMessage(message: AgentMessage): string {
  if (message.type === 'result') return `result:${message.subtype}`;
  if (message.type !== 'system') {
    return contentOf(message).map(summarizePart).join(' | ') || message.type;
  }
  const isRoutine = ['init', 'status'].includes(message.subtype);
  return `system:${message.subtype}${isRoutine ? '' : ` ${JSON.stringify(message).slice(0, 600)}`}`;
}

function summarizePart(part: ContentPart): string {
  const oneLine = (text: string, length: number) => text.replace(/\s+/g, ' ').slice(0, length);
  switch (part.type) {
    case 'text':
      return `text:${oneLine(part.text, 180)}`;
    case 'tool_use':
      return `tool:${part.name} ${JSON.stringify(part.input ?? {}).slice(0, 220)}`;
    case 'tool_result':
      return `tool_result:${oneLine(toolResultText(part), 260)}`;
    default:
      return part.type;
  }
}
