// Turns the messages of a coding agent's output into transcript events. An outside agent may send
// any shape, so nothing is assumed about a field.
import { isText, recordOf, textOf } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import { hasCardOpener } from './card-blocks.ts';
import { type Fields, messageId, type SystemSeverity, type WorkStatus } from './messages.ts';

export type TranscriptEvent =
  | { type: 'assistant_text_started'; id: string }
  | { type: 'assistant_text_delta'; text: string }
  | { type: 'assistant_text_done' }
  | { type: 'tool_use_started'; id: string; toolName: string; input: Fields }
  | { type: 'tool_input_delta'; id: string; delta: string }
  | { type: 'tool_use_progress'; id: string; status: WorkStatus; detail?: string }
  | { type: 'tool_use_result'; id: string; status: WorkStatus; result: string }
  | { type: 'task_started'; id: string; title: string; parentId: string | null }
  | { type: 'task_progress'; id: string; status: string; detail: string }
  | { type: 'system'; text: string; severity: SystemSeverity }
  | { type: 'session_done' }
  | { type: 'session_error'; message: string };

/** What the adapter remembers within one run. */
interface AdapterState {
  streamedText: string;
  /** After a resume: the last text that the page before this one showed. */
  restoredText?: string | undefined;
  blockIndexToToolId: Map<unknown, string>;
  lastToolUseId: string | undefined;
  /** Calls without a result yet, oldest first. */
  pendingToolUseIds: Set<string>;
}

export const createAdapterState = (): AdapterState => ({
  streamedText: '',
  blockIndexToToolId: new Map(),
  lastToolUseId: undefined,
  pendingToolUseIds: new Set(),
});

/** A longer result is content, such as a file, that may mention "cancel" for any reason. */
const maxStatusLineLength = 120;

/** The events that a message stands for; none if it changes nothing. */
export function adaptSdkMessage(raw: unknown, state: AdapterState): TranscriptEvent[] {
  const message = recordOf(raw);
  const blocks = listOf(recordOf(message.message).content);
  switch (message.type) {
    case 'stream_event':
      return adaptStreamEvent(recordOf(message.event), state);
    case 'assistant':
      return blocks.flatMap((block) => adaptAssistantBlock(block, state));
    case 'user':
      return blocks.flatMap((block) => adaptToolResult(block, state));
    case 'result': {
      const subtype = textOf(message.subtype);
      if (!subtype || subtype === 'success' || message.is_error === false) {
        return [{ type: 'session_done' }];
      }
      return [{ type: 'session_error', message: subtype.replaceAll('_', ' ') }];
    }
    case 'system':
      return message.subtype !== 'init' &&
        /(?<![a-z])(auth|rate)(?![a-z])/i.test(JSON.stringify(raw))
        ? [{ type: 'system', text: t('transcript.needsAttention'), severity: 'warning' }]
        : [];
    default:
      return [];
  }
}

function adaptStreamEvent(event: Fields, state: AdapterState): TranscriptEvent[] {
  const blockToolId = state.blockIndexToToolId.get(event.index);
  const id = textOf(event.tool_use_id);
  const detail = textOf(event.detail);
  switch (event.type) {
    case 'content_block_start': {
      const block = recordOf(event.content_block);
      if (block.type === 'text') return [startText()];
      if (block.type !== 'tool_use') return [];
      const started = startTool(block, state);
      state.blockIndexToToolId.set(event.index, started.id);
      return [started];
    }
    case 'content_block_delta': {
      const delta = recordOf(event.delta);
      if (delta.type === 'text_delta') {
        state.streamedText += textOf(delta.text);
        return [{ type: 'assistant_text_delta', text: textOf(delta.text) }];
      }
      if (delta.type !== 'input_json_delta' || !blockToolId) return [];
      return [{ type: 'tool_input_delta', id: blockToolId, delta: textOf(delta.partial_json) }];
    }
    case 'content_block_stop':
      if (!blockToolId) return [{ type: 'assistant_text_done' }];
      state.blockIndexToToolId.delete(event.index);
      return [{ type: 'tool_use_progress', id: blockToolId, status: 'running' }];
    case 'tool_progress':
      return [{ type: 'tool_use_progress', id, status: 'running', detail }];
    case 'tool_use_summary': {
      const status = event.ok === false ? 'error' : 'success';
      return [{ type: 'tool_use_result', id, status, result: textOf(event.summary) }];
    }
    case 'task_started':
      return [
        {
          type: 'task_started',
          id: textOf(event.task_id) || messageId('task'),
          title: textOf(event.title) || t('transcript.task'),
          parentId: textOf(event.parent_id) || null,
        },
      ];
    case 'task_progress': {
      const status = textOf(event.status) || 'running';
      return [{ type: 'task_progress', id: textOf(event.task_id), status, detail }];
    }
    default:
      return [];
  }
}

function adaptAssistantBlock(block: Fields, state: AdapterState): TranscriptEvent[] {
  if (block.type === 'tool_use') {
    const started = startTool(block, state);
    return [started, { type: 'tool_use_progress', id: started.id, status: 'running' }];
  }
  const { text } = block;
  if (block.type !== 'text' || !isText(text)) return [];
  const { restoredText } = state;
  state.restoredText = undefined;
  if (text === restoredText) return [];
  // The complete message repeats the stream, unless it brings a card that the stream left out.
  const hasNewCard = hasCardOpener(text) && !state.streamedText.includes(text);
  if (state.streamedText && !hasNewCard) return [];
  return [startText(), { type: 'assistant_text_delta', text }, { type: 'assistant_text_done' }];
}

function adaptToolResult(block: Fields, state: AdapterState): TranscriptEvent[] {
  if (block.type !== 'tool_result') return [];
  const result = Array.isArray(block.content)
    ? listOf(block.content)
        .map(({ text }) => textOf(text))
        .join('')
    : textOf(block.content);
  const [oldestPending] = state.pendingToolUseIds;
  const id = textOf(block.tool_use_id) || oldestPending || state.lastToolUseId || messageId('tool');
  state.pendingToolUseIds.delete(id);
  const status = block.is_error === true ? 'error' : statusOfResult(result.trim());
  return [{ type: 'tool_use_result', id, status, result }];
}

function statusOfResult(result: string): WorkStatus {
  if (result.length > maxStatusLineLength || result.includes('\n')) return 'success';
  if (/cancel/i.test(result)) return 'canceled';
  return /reject/i.test(result) ? 'rejected' : 'success';
}

const startText = (): TranscriptEvent => ({
  type: 'assistant_text_started',
  id: messageId('text'),
});

function startTool(block: Fields, state: AdapterState) {
  const id = textOf(block.id) || messageId('tool');
  state.lastToolUseId = id;
  state.pendingToolUseIds.add(id);
  const toolName = textOf(block.name) || 'tool';
  return { type: 'tool_use_started', id, toolName, input: recordOf(block.input) } as const;
}

const listOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(recordOf) : []);
