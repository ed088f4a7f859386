// What the translators share: the Messages request they read, and the answer they fill.
import type { AnswerBlock, AnswerPiece, TextBlock } from '../content-blocks.ts';
import { ProtocolProxyError } from '../error.ts';

interface ImageBlock {
  type: 'image';
  source: { type: 'base64'; media_type: string; data: string } | { type: 'url'; url: string };
}

interface ToolResultBlock {
  type: 'tool_result';
  tool_use_id: string;
  content?: string | (TextBlock | ImageBlock)[];
  is_error?: boolean;
}

type RequestBlock = AnswerBlock | ImageBlock | ToolResultBlock | { type: 'redacted_thinking' };

export interface MessagesRequest {
  model: string;
  max_tokens?: number;
  system?: string | TextBlock[];
  messages: { role: 'user' | 'assistant'; content: string | RequestBlock[] }[];
  tools?: { name: string; description?: string; input_schema?: object }[];
  tool_choice?: {
    type: 'auto' | 'any' | 'none' | 'tool';
    name?: string;
    disable_parallel_tool_use?: boolean;
  };
  temperature?: number;
  top_p?: number;
  stop_sequences?: string[];
  stream?: boolean;
}

export type StopReason = 'end_turn' | 'max_tokens' | 'tool_use' | 'refusal';

export interface Usage {
  /** The cached tokens included. */
  input: number;
  cached: number;
  output: number;
}

export interface Answer {
  write(piece: AnswerPiece): void;
  /** Stays undefined if the stream is cut off. */
  stopReason?: StopReason;
  usage?: Usage;
}

export interface Translator {
  /** The upstream request, which always streams. */
  requestOf(request: MessagesRequest, url: URL): object;
  /** Returns the reader for the `data` of each event of one upstream answer. */
  readerFor(answer: Answer): (data: string) => void;
}

/** One message, sorted into what the OpenAI protocols keep apart. */
interface SortedMessage {
  results: { id: string; text: string }[];
  /** Includes the images of tool results, which those protocols allow only in user messages. */
  parts: ({ text: string } | { imageUrl: string })[];
  thinking: string;
  calls: { id: string; name: string; arguments: string }[];
}

export function sortMessage({ content }: MessagesRequest['messages'][number]): SortedMessage {
  const sorted: SortedMessage = { results: [], parts: [], thinking: '', calls: [] };
  for (const block of blocksOf(content)) {
    switch (block.type) {
      case 'text':
        sorted.parts.push({ text: block.text });
        break;
      case 'image':
        sorted.parts.push(imagePart(block));
        break;
      case 'thinking':
        sorted.thinking += block.thinking;
        break;
      case 'redacted_thinking':
        break;
      case 'tool_use':
        sorted.calls.push({
          id: block.id,
          name: block.name,
          arguments: JSON.stringify(block.input),
        });
        break;
      case 'tool_result':
        addResult(sorted, block);
        break;
      default: {
        const message = `Content of type "${(block as RequestBlock).type}" cannot be translated`;
        throw new ProtocolProxyError(message, 'TRANSCODE_UNSUPPORTED');
      }
    }
  }
  return sorted;
}

function addResult(sorted: SortedMessage, { tool_use_id, content, is_error }: ToolResultBlock) {
  const texts = blocksOf(content).map((block) => {
    if (block.type === 'text') return block.text;
    // An error here would repeat in every later request of the conversation.
    if (block.type !== 'image') return '(content that this model cannot read)';
    sorted.parts.push(imagePart(block));
    return '(the image follows)';
  });
  sorted.results.push({ id: tool_use_id, text: `${is_error ? 'Error: ' : ''}${texts.join('\n')}` });
}

const blocksOf = <Block>(content: string | Block[] | undefined): (Block | TextBlock)[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? []);

const imagePart = ({ source }: ImageBlock) => ({
  imageUrl: source.type === 'url' ? source.url : `data:${source.media_type};base64,${source.data}`,
});

export const textOf = ({ parts }: SortedMessage) =>
  parts.flatMap((part) => ('text' in part ? part.text : [])).join('\n\n');

export const systemTextOf = ({ system }: MessagesRequest) =>
  blocksOf(system)
    .map(({ text }) => text)
    .join('\n\n');

/** A tool without a schema runs on its provider's own servers, so no other provider can offer it. */
export const functionsOf = ({ tools = [] }: MessagesRequest) =>
  tools.flatMap(({ name, description, input_schema }) =>
    input_schema ? { name, description, parameters: input_schema } : [],
  );

/** The tool settings that both OpenAI protocols share; they differ in how one tool is named. */
export function toolChoiceOf({ tool_choice }: MessagesRequest, named: (name: string) => object) {
  if (!tool_choice) return {};
  const { type, name = '', disable_parallel_tool_use } = tool_choice;
  return {
    tool_choice: type === 'tool' ? named(name) : type === 'any' ? 'required' : type,
    ...(disable_parallel_tool_use && { parallel_tool_calls: false }),
  };
}

export function parseEvent<Event>(data: string): Event {
  try {
    return JSON.parse(data);
  } catch {
    throw new ProtocolProxyError('The upstream sent an event that is not JSON', 'STREAMING_PARSE');
  }
}
