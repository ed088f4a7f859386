import type {
  AgentMessage,
  BlockEvent,
  ToolResultBlock,
  ToolUseBlock,
} from '@kivostrell/coding-agent/messages';
import type { OrchestratorEvent } from '../../../../contracts/authoring/orchestrator-events.ts';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { presentToolUse } from '../../../../contracts/authoring/tool-presenters.ts';
import { isRecord } from '../../../../contracts/records.ts';
import type { Locale } from '../../../../contracts/texts/translator.ts';

export const SUBTASK_ID = 'author';
/** Every event is stored and replayed, and a written file can be large. */
const MAX_EXPAND_LENGTH = 4000;

const wordAsFailed = (title: string, locale: Locale) =>
  locale === 'zh' ? title.replace(/^正在/, '未能') : `${title} failed`;

/** Turns the agent's messages into orchestrator events. */
export class Narrator {
  readonly #emit: (event: OrchestratorEvent) => void;
  readonly #locale: Locale;
  /** The files of a new app that the agent has written; before that they are placeholders. */
  readonly #createdPaths: Set<unknown> | undefined;
  readonly #calls = new Map<string, ToolUseBlock>();
  #text = '';
  /** Whether the current turn, or the last one, asked the user to choose. */
  hasAsked = false;
  /** Whether the agent has found a wish for a change in what the user says. */
  hasBegunChanges = false;

  constructor(
    emit: (event: OrchestratorEvent) => void,
    options: { locale: Locale; isNewApp: boolean },
  ) {
    this.#emit = emit;
    this.#locale = options.locale;
    this.#createdPaths = options.isNewApp ? new Set() : undefined;
  }

  readonly onMessage = (message: AgentMessage): void => {
    if (message.type === 'stream_event') this.#onStreamEvent(message.event);
    else if (message.type === 'system') {
      // A retried request repeats its text.
      if (message.subtype === 'api_retry') this.#text = '';
      if (message.subtype === 'init') this.hasAsked = false;
    } else if (message.type === 'assistant') {
      for (const block of message.message.content) {
        if (block.type === 'tool_use') this.#calls.set(block.id, block);
      }
    } else if (message.type === 'user' && Array.isArray(message.message.content)) {
      for (const block of message.message.content) this.#onToolResult(block);
    } else if (message.type === 'result') {
      const { result: _answer, errors: _errors, ...usage } = message;
      this.#emit({ kind: 'usage', result: usage });
    }
  };

  /** Text goes out when its block ends, not with the whole answer: a long write may follow it. */
  #onStreamEvent(event: BlockEvent): void {
    if (event.type === 'content_block_delta' && event.delta.type === 'text_delta') {
      this.#text += event.delta.text;
    } else if (event.type === 'content_block_stop' && this.#text) {
      this.hasAsked ||= /```card:ask(?![\w.-])/.test(this.#text);
      this.#emit({ kind: 'leader_text', text: `${this.#text.trimEnd()}\n` });
      this.#text = '';
    }
  }

  #onToolResult({ tool_use_id, content = '', is_error }: ToolResultBlock): void {
    const call = this.#calls.get(tool_use_id);
    if (!call) return;
    this.#calls.delete(tool_use_id);
    // The changes themselves are what the user gets to see.
    if (call.name === 'BeginChanges') {
      this.hasBegunChanges ||= !is_error;
      return;
    }
    const result =
      typeof content === 'string'
        ? content
        : content.map((block) => (block.type === 'text' ? block.text : '')).join('');
    // With a result, a presenter would word a failed call as done.
    const told = is_error ? '' : this.#tellCreation(call, result);
    const row = presentToolUse(call.name, call.input, told, this.#locale);
    const summary = is_error
      ? {
          title: `⚠️ ${wordAsFailed(row.title, this.#locale)}`,
          detail: '',
          expand: redactForDisplay(result),
        }
      : { title: row.title, detail: row.detail, expand: row.expandedContent };
    summary.expand = summary.expand.slice(0, MAX_EXPAND_LENGTH);
    this.#emit({ kind: 'subagent_tool', subtaskId: SUBTASK_ID, tool: call.name, summary });
  }

  /** To the user, a file that replaces a placeholder is new. */
  #tellCreation({ name, input }: ToolUseBlock, result: string): string {
    const path = isRecord(input) ? input.file_path : undefined;
    if (name !== 'Write' || !this.#createdPaths || this.#createdPaths.has(path)) return result;
    this.#createdPaths.add(path);
    return `Created ${path}`;
  }
}
