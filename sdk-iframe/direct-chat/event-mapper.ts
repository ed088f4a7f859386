// Turns the agent's messages into run events. An outside agent may omit fields or send other types.
import type { AgentMessage, BlockEvent } from '@kivostrell/coding-agent/messages';
import type { RunEventDraft } from '../../contracts/authoring/run-events.ts';
import { parseJson } from '../../contracts/markers/grammar.ts';
import { isRecord } from '../../contracts/records.ts';

/** One per turn: it gathers the input of the tool call that is being streamed. */
export class EventMapper {
  #toolUse: { id: string; name: string; json: string } | undefined;

  map(message: AgentMessage): RunEventDraft[] {
    switch (message.type) {
      case 'system': {
        if (message.subtype !== 'init') return [];
        const { session_id, model, cwd } = message;
        const ids = { sessionId: session_id || null, model: model || null, cwd: cwd || null };
        return [{ event: 'cli_session', data: { ...ids, permissionMode: 'bypassPermissions' } }];
      }
      case 'stream_event':
        return isRecord(message.event) ? this.#mapBlock(message.event) : [];
      case 'user': {
        const blocks = Array.isArray(message.message?.content) ? message.message.content : [];
        return blocks
          .filter((block) => block?.type === 'tool_result')
          .map(({ tool_use_id: id, is_error, content }) => ({
            event: 'cli_tool_result',
            data: { id, isError: Boolean(is_error), content: normCliChatContent(content) },
          }));
      }
      case 'result': {
        const { subtype, is_error, result } = message;
        const data = {
          subtype,
          durationMs: message.duration_ms,
          costUsd: message.total_cost_usd,
          numTurns: message.num_turns,
          isError: is_error === true || (subtype ?? 'success') !== 'success',
          resultText: typeof result === 'string' ? result : '',
        };
        return [{ event: 'cli_done', data }];
      }
      default:
        return [];
    }
  }

  #mapBlock(event: BlockEvent): RunEventDraft[] {
    if (event.type === 'content_block_start' && event.content_block?.type === 'tool_use') {
      this.#toolUse = { id: event.content_block.id, name: event.content_block.name, json: '' };
    } else if (event.type === 'content_block_delta') {
      const { delta } = event;
      if (delta?.type === 'text_delta') {
        return [{ event: 'cli_text', data: { text: delta.text ?? '' } }];
      }
      if (delta?.type === 'thinking_delta') {
        return [{ event: 'cli_thinking', data: { text: delta.thinking ?? '' } }];
      }
      if (delta?.type === 'input_json_delta' && this.#toolUse) {
        this.#toolUse.json += delta.partial_json ?? '';
      }
    } else if (event.type === 'content_block_stop' && this.#toolUse) {
      const { id, name, json } = this.#toolUse;
      const input = parseJson(json);
      this.#toolUse = undefined;
      return [{ event: 'cli_tool_use', data: { id, name, input: isRecord(input) ? input : {} } }];
    }
    return [];
  }
}

function normCliChatContent(content: unknown): string {
  const textOf = (item: unknown) => {
    if (typeof item === 'string') return item;
    return isRecord(item) && item.type === 'text' ? (item.text ?? '') : JSON.stringify(item);
  };
  if (Array.isArray(content)) return content.map(textOf).join('\n');
  return typeof content === 'string' ? content : content == null ? '' : JSON.stringify(content);
}
