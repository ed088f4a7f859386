// The messages that go into and come out of the agent. On the line protocol each is one line of
// JSON. An outside agent speaks the same protocol, and may send further types and fields.
import type { ImageMediaType } from '@kivostrell/kivoagent/images';
import type { AnswerBlock, BlockEvent, TextBlock } from '@kivostrell/protocol-proxy/content-blocks';

export type {
  AnswerBlock,
  BlockDelta,
  BlockEvent,
  TextBlock,
  ThinkingBlock,
  ToolUseBlock,
} from '@kivostrell/protocol-proxy/content-blocks';

export interface ImageBlock {
  type: 'image';
  source: {
    type: 'base64';
    media_type: ImageMediaType;
    data: string;
  };
}

export interface ToolResultBlock {
  type: 'tool_result';
  tool_use_id: string;
  /** The built-in agent always sends a string. */
  content?: string | (TextBlock | ImageBlock)[];
  is_error?: boolean;
}

// ---------------------------------------------------------------- input

export interface InputTextBlock extends TextBlock {
  /** Many conversations begin like this. Only for the built-in agent, which has it cached. */
  isShared?: true;
}

export interface UserInput {
  type: 'user';
  message: { role: 'user'; content: string | (InputTextBlock | ImageBlock)[] };
}

/** Ends the current turn with a `result`. The agent stays alive for the next one. */
export interface InterruptRequest {
  type: 'control_request';
  request_id: string;
  request: { subtype: 'interrupt' };
}

export type AgentInput = UserInput | InterruptRequest;

export const userInput = (content: UserInput['message']['content']): UserInput => ({
  type: 'user',
  message: { role: 'user', content },
});

// ---------------------------------------------------------------- output

/** The first message of every turn. */
export interface InitMessage {
  type: 'system';
  subtype: 'init';
  session_id: string;
  cwd: string;
  model: string;
  permissionMode: string;
  tools: string[];
  mcp_servers: { name: string; status: 'connected' | 'failed' }[];
}

/** A model request failed and is sent again after the delay. */
export interface RetryMessage {
  type: 'system';
  subtype: 'api_retry';
  session_id: string;
  attempt: number;
  max_retries: number;
  retry_delay_ms: number;
  error: string;
  /** Built-in agent only. */
  error_code?: string;
}

/** The older part of the conversation was replaced by a summary. */
export interface CompactBoundaryMessage {
  type: 'system';
  subtype: 'compact_boundary';
  session_id: string;
}

/** Sent only with `includePartialMessages`. The `assistant` message repeats the whole answer. */
export interface StreamEventMessage {
  type: 'stream_event';
  session_id: string;
  event: BlockEvent;
}

export interface AssistantMessage {
  type: 'assistant';
  session_id: string;
  message: { role: 'assistant'; model: string; content: AnswerBlock[] };
}

export interface ToolResultMessage {
  type: 'user';
  session_id: string;
  message: { role: 'user'; content: ToolResultBlock[] };
}

/** The last message of every turn. */
export interface ResultMessage {
  type: 'result';
  /** An interrupted turn ends with `error_during_execution`. */
  subtype: 'success' | 'error_max_turns' | 'error_during_execution';
  session_id: string;
  is_error: boolean;
  /** The text of the last answer, or the error message. */
  result?: string;
  errors?: string[];
  /** Built-in agent only: the kind of a failed model call. */
  error_code?: string;
  duration_ms: number;
  /** The number of model calls. */
  num_turns: number;
  total_cost_usd: number;
  usage: {
    /** Without the cached tokens. */
    input_tokens: number;
    output_tokens: number;
    cache_read_input_tokens: number;
    cache_creation_input_tokens: number;
  };
  /** Built-in agent only: how many user messages this turn took, the first included. */
  num_inputs?: number;
}

export type AgentMessage =
  | InitMessage
  | RetryMessage
  | CompactBoundaryMessage
  | StreamEventMessage
  | AssistantMessage
  | ToolResultMessage
  | ResultMessage;
